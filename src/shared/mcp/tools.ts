/** What agents are told about Tarvik: its tools, and when to use them. */
import { DEFAULT_LOG_LINES, MAX_LOG_LINES, MAX_WAIT_SECONDS, RUN_WAIT_SECONDS } from './limits.ts';

type Schema = Record<string, unknown>;

interface Tool<Name extends string = string> {
  name: Name;
  title: string;
  description: string;
  inputSchema: Schema;
  annotations: {
    readOnlyHint: boolean;
    destructiveHint?: boolean;
    idempotentHint?: boolean;
    openWorldHint: boolean;
  };
}

/** "open": it reaches beyond the agent's own sandbox, and agents ask their person, or refuse. */
type Hint = 'reads' | 'destroys' | 'idempotent' | 'open';

function tool<Name extends string>(
  name: Name,
  title: string,
  hints: Hint[],
  description: string,
  properties: Schema = {},
  required: string[] = [],
): Tool<Name> {
  const reads = hints.includes('reads');
  return {
    name,
    title,
    description,
    inputSchema: {
      type: 'object',
      properties,
      ...(required.length > 0 && { required }),
      additionalProperties: false,
    },
    annotations: {
      readOnlyHint: reads,
      ...(!reads && { destructiveHint: hints.includes('destroys') }),
      ...(hints.includes('idempotent') && { idempotentHint: true }),
      openWorldHint: hints.includes('open'),
    },
  };
}

const text = (description: string, values?: string[]): Schema => ({
  type: 'string',
  description,
  ...(values && { enum: values }),
});
const flag = (description: string): Schema => ({ type: 'boolean', description });
const number = (description: string, minimum: number, maximum?: number): Schema => ({
  type: 'number',
  description,
  minimum,
  ...(maximum !== undefined && { maximum }),
});
/** Some agents' services refuse every tool when one takes a list and does not say of what. */
const json = (description: string): Schema => ({ type: ['string', 'object', 'array'], items: {}, description });
const wait = (description: string): Schema => number(description, 0, MAX_WAIT_SECONDS);
const lines = (what: string): Schema =>
  number(`How many ${what} to return, the newest that match. Default ${DEFAULT_LOG_LINES}.`, 0, MAX_LOG_LINES);

const headers = (whatNullDoes: string): Schema => ({
  type: 'object',
  additionalProperties: { type: ['string', 'null'] },
  description: `Headers by name, such as {"Content-Type": "application/json"}. ${whatNullDoes}`,
});

const MATCH: Schema = {
  url: text(
    'The requests to match: a URL with "*" as a wildcard, such as "*/api/users/*" or "https://api.example.com/*".',
  ),
  regex: flag('Read url as a regular expression.'),
  method: text('Only this HTTP method. Leave it out for any.'),
  name: text('A short name for the Rules view. Tarvik starts it with "Agent: ".'),
  enabled: flag('Whether the rule is on. Default true.'),
};

const ACTION: Schema = {
  action: text(
    'What happens to matching requests: "mock" answers them itself, "mapRemote" sends them to another server, "breakpoint" holds them for a look or a change, "block" fails them, "delay" waits first, "throttle" slows them down, "headers" sets or removes headers. Script rules belong to the developer: you can read them in list_rules, but not add, change or remove them.',
    ['mock', 'mapRemote', 'breakpoint', 'block', 'delay', 'throttle', 'headers'],
  ),
  status: number("mock: the response's status. Default 200.", 100, 599),
  headers: headers("mock: the response's headers. headers: response headers to set; null removes one."),
  body: json("mock: the response's body. A JSON value is sent as JSON."),
  target_url: text(
    'mapRemote: where requests go instead, such as "http://localhost:3000". Without a path, the path of the request is kept.',
  ),
  on_request: flag('breakpoint: hold the request. Default true.'),
  on_response: flag('breakpoint: hold the response. Default true.'),
  ms: number('delay: how long to wait. throttle: the latency. In milliseconds.', 0),
  down_kbps: number('throttle: download speed in kilobits per second; 0 leaves it as it is.', 0),
  up_kbps: number('throttle: upload speed in kilobits per second; 0 leaves it as it is.', 0),
  request_headers: headers('headers: request headers to set; null removes one.'),
};

const RUN_DEVICE = text('A device id or name from list_devices. Leave it out for the running one.');
const LAST_DEVICE = text("A device id or name from list_devices. Leave it out for the last run's device.");
const AGENT = (description: string) => text(description, ['claude', 'codex']);
const MAX_CHARS = number('The most characters of a body to return. Default 4000.', 100, 100_000);
const ANSWER_WAIT = wait('How long to wait for the answer. Default 15.');

export const TOOLS = [
  tool(
    'list_devices',
    'List devices',
    ['reads'],
    'Lists the devices the app can run on: Android emulators, iOS Simulators and connected phones, which of them are running, and which one run_app would use.',
  ),
  tool(
    'list_variants',
    'List build variants',
    ['reads'],
    'Lists the build variants of the project by platform (Android build variants, Xcode schemes and configurations), and which one run_app builds when it is given none.',
  ),
  tool(
    'run_app',
    'Run the app',
    ['open'],
    `Builds, installs and launches the app inside Tarvik, as its Run button does. Without device the running one is used: the chosen one, else one shown in the window, else a connected phone, else any running emulator or simulator; when none runs, the chosen one is started. With variant, the device is of that variant's platform. Waits until the app is launched or has failed, up to wait_seconds, and returns the end of the log. If it is still going then, call run_status.`,
    {
      device: RUN_DEVICE,
      variant: text(
        'A build variant from list_variants, by id, name or part of its name. Leave it out for the chosen one; the one you name becomes the chosen one.',
      ),
      wait_seconds: wait(`How long to wait for the run. Default ${RUN_WAIT_SECONDS}.`),
    },
  ),
  tool(
    'run_status',
    'Run status and log',
    ['reads'],
    "Tells what the current or last run is doing, with the end of its log: the build's output, then on Android the app's own log while it runs. With wait_seconds it first waits for the run to move on.",
    {
      lines: lines('log lines'),
      filter: text('Only lines that hold this text, in any case.'),
      wait_seconds: wait('How long to wait for the run to move on. Default 0.'),
    },
  ),
  tool(
    'read_log',
    'Read Ledgra',
    ['reads'],
    "Reads Ledgra, Tarvik's log panel, for this worktree: the last run's build, the Android app's log followed across restarts, and what tasks and commit hooks print. Lines are numbered: pass the last number as after, with wait_seconds, to wait for newer ones. When no app log is followed and an Android device runs, this opens the panel, which follows it. level leaves out build output. Logs of iOS apps are not in the panel yet.",
    {
      lines: lines('lines'),
      after: number('Only lines with a higher number.', 0),
      filter: text('Only lines that hold this text, in any case.'),
      level: text('Only log lines of this priority or above.', ['V', 'D', 'I', 'W', 'E', 'F']),
      wait_seconds: wait('How long to wait for a new line that matches. Default 0.'),
    },
  ),
  tool(
    'list_requests',
    'List Proxy requests',
    ['reads'],
    'Lists the HTTP, HTTPS and WebSocket requests that the proxy recorded, the newest last, one line each: id, method, status, URL, time, size, device, and the rule or breakpoint that met it. Also tells whether the proxy runs and which devices it records. With after and wait_seconds it waits for the next requests.',
    {
      filter: text('Only requests whose method or URL holds this text.'),
      search: text('The same, looking into headers and bodies too.'),
      method: text('Only this HTTP method.'),
      failed: flag('Only requests without an answer, or with status 400 and up.'),
      device: text('Only requests of this device, by id or name.'),
      after: number('Only requests with a higher id.', 0),
      lines: lines('requests'),
      wait_seconds: wait('How long to wait for a new request that matches. Default 0.'),
    },
  ),
  tool(
    'read_request',
    'Read a Proxy request',
    ['reads'],
    'Reads one recorded request: its headers and body, the status, headers and body of the response, decompressed, and its WebSocket messages. A body that is not text is described by its size.',
    { id: number('The id from list_requests.', 0), max_chars: MAX_CHARS },
    ['id'],
  ),
  tool(
    'start_proxy',
    'Start Proxy',
    ['idempotent'],
    "Starts recording a device's network traffic after the developer agrees, and shows the proxy panel. The proxy setting of an Android emulator or phone is pointed at the proxy; a simulator goes through the Mac's own. Only Android devices and simulators. Everything is put back by stop_proxy. Without device, the one that run_app would use. If the developer says no, do not ask again unless they want it.",
    { device: RUN_DEVICE, reason: text('One sentence for the developer: why you want to see the traffic.') },
  ),
  tool(
    'list_rules',
    'List Proxy rules',
    ['reads'],
    "Lists the project's proxy rules in the order in which they apply: id, on or off, what each matches and what it does.",
  ),
  tool(
    'mock_response',
    'Mock a response',
    // What it answers may lead the app, and with it what it sends, to another server.
    ['open'],
    'Answers matching requests with a given response, without asking the server. With from_request, the recorded response of that request is the start, and its URL the default url. Remove the rule when you are done.',
    {
      from_request: number('The id of a recorded request to start from.', 0),
      ...MATCH,
      status: ACTION['status'],
      headers: headers('With from_request they replace the recorded ones.'),
      body: ACTION['body'],
    },
  ),
  tool(
    'add_rule',
    'Add a Proxy rule',
    ['open'],
    'Adds a proxy rule to this project: mock, map to another server, breakpoint, block, delay, throttle or headers. It applies to the next matching request while the proxy runs. Returns its id.',
    { ...MATCH, ...ACTION },
    ['url', 'action'],
  ),
  tool(
    'edit_rule',
    'Change a Proxy rule',
    ['idempotent', 'open'],
    'Switches a proxy rule on or off, or changes what it matches or does. Only what you pass changes.',
    { id: text('The id from list_rules.'), ...MATCH, ...ACTION },
    ['id'],
  ),
  tool(
    'remove_rule',
    'Remove a Proxy rule',
    ['destroys', 'idempotent'],
    "Removes a proxy rule. Remove the rules you added; leave the developer's own unless asked.",
    { id: text('The id from list_rules.') },
    ['id'],
  ),
  tool(
    'replay_request',
    'Replay a request',
    ['open'],
    'Sends a recorded request again, as it was or changed, waits for the answer and returns it. It becomes a new row, and the rules apply to it.',
    {
      id: number('The id from list_requests.', 0),
      method: text('Another HTTP method.'),
      new_url: text('Another URL.'),
      headers: headers('Merged over the recorded ones; null removes one.'),
      body: json('Another body. A JSON value is sent as JSON.'),
      wait_seconds: ANSWER_WAIT,
      max_chars: MAX_CHARS,
    },
    ['id'],
  ),
  tool(
    'send_request',
    'Send a request',
    ['open'],
    'Sends a request of your own through the proxy and returns the answer. It is recorded as a row and the rules apply, so it shows whether a mock or a map works.',
    {
      url: text('The whole URL, with its scheme.'),
      method: text('The HTTP method. Default GET.'),
      headers: headers('null leaves one out.'),
      body: json('The body. A JSON value is sent as JSON.'),
      wait_seconds: ANSWER_WAIT,
      max_chars: MAX_CHARS,
    },
    ['url'],
  ),
  tool(
    'resume_request',
    'Let a held request go',
    ['open'],
    'Lets a request that is held at a breakpoint go on as it was, cuts it off, or changes it. Without id, every held request goes on as it was.',
    {
      id: number('The id of the held request.', 0),
      action: text('Default "continue".', ['continue', 'abort', 'edit']),
      method: text('edit, held at the request: another HTTP method.'),
      new_url: text('edit, held at the request: another URL.'),
      status: number('edit, held at the response: another status.', 100, 599),
      headers: headers('edit: all its headers, in place of those it has.'),
      body: json('edit: another body. A JSON value is sent as JSON.'),
    },
  ),
  tool(
    'stop_proxy',
    'Stop Proxy',
    ['idempotent'],
    "Stops the proxy and puts every device's own proxy setting back. What was recorded stays readable. Stop only what you started, or when asked.",
  ),
  tool(
    'stop_run',
    'Stop the run',
    ['idempotent'],
    "Stops the run in progress: the build, or the following of the app's log. The app stays on the device.",
  ),
  tool(
    'screenshot',
    'Screenshot',
    ['reads'],
    "Returns a PNG of the screen of the last run's device, or of the one you name, which must be running.",
    { device: LAST_DEVICE },
  ),
  tool(
    'ui_tree',
    'UI tree',
    ['reads'],
    "Returns the views on a device's screen: class, id, text, description, state, and bounds in the device's pixels. Android only.",
    { device: LAST_DEVICE },
  ),
  tool(
    'check_setup',
    'Check setup',
    ['reads'],
    'Checks whether this machine can build and run the project and what is missing, for Android, for an Xcode project or Swift package, and for Flutter; what of it fix_setup can fix, and what the developer must run.',
  ),
  tool(
    'fix_setup',
    'Fix setup',
    ['idempotent', 'open'],
    'Fixes what check_setup found, after the developer agrees: SDK packages, sdk.dir in local.properties, an emulator, a Simulator runtime, a simulator. Nothing that needs sudo. Downloads show in the Run console. Waits up to wait_seconds, then tells what is missing or that it is still going.',
    { wait_seconds: wait(`How long to wait. Default ${RUN_WAIT_SECONDS}.`) },
  ),
  tool(
    'list_worktrees',
    'List worktrees',
    ['reads'],
    'Lists the open projects and their git worktrees: branch, path, changes, how far ahead or behind, which is on screen, which one you work in, and their agents with what they do or ask.',
  ),
  tool(
    'open_worktree',
    'Suggest switching worktree',
    [],
    'Asks the developer, showing your reason, to switch to another worktree. If they agree, that worktree and its agent are shown, and your message is handed to that agent as if typed; where there is none, one is started. The message must stand on its own. If the developer says no, carry on where you are.',
    {
      worktree: text('The worktree, by name, branch or path from list_worktrees.'),
      reason: text('One sentence for the developer: why the work belongs there.'),
      message: text('What to tell the agent there, with everything it needs. Leave it out to only switch.'),
      agent: AGENT('Which agent to hand the message to, or start. Leave it out for the one there.'),
    },
    ['worktree', 'reason'],
  ),
  tool(
    'new_worktree',
    'Suggest a new worktree',
    [],
    "Asks the developer, showing your reason, to carry a piece of work on in a new worktree on a new branch. If they agree, the worktree is made with the project's set-up command, an agent is started in it and handed your prompt once it is ready, and the window switches to it. Only committed work goes along. If the developer says no, carry on where you are.",
    {
      branch: text('The new branch, such as fix/login-timeout.'),
      reason: text('One sentence for the developer: why this belongs in a worktree of its own.'),
      prompt: text('The task for the agent in the new worktree, with the context it needs.'),
      start_point: text("A branch, tag or commit to start from. Default: this worktree's branch."),
      label: text('A short name to show for the worktree instead of its branch.'),
      agent: AGENT(
        'Which agent to start there. Default: the one model belongs to, or the one the project starts in worktrees.',
      ),
      model: text(
        "The model, as the developer says it, such as opus 5.5, or as its identifier, such as claude-opus-5-5 or gpt-5.5. Default: the agent's own. Pass it only when the developer named one.",
      ),
      effort: text("How hard the model thinks. Default: the agent's own. Pass it only when the developer named one.", [
        'minimal',
        'low',
        'medium',
        'high',
        'xhigh',
        'max',
      ]),
    },
    ['branch', 'reason', 'prompt'],
  ),
] as const;

export type ToolName = (typeof TOOLS)[number]['name'];

export const INSTRUCTIONS = [
  'Tarvik is the development environment this project is open in: it builds, installs and launches the app on an Android emulator, an iOS Simulator or a connected phone.',
  'Call run_app rather than running gradle, adb, xcodebuild or simctl yourself: the developer sees the run, the device and the log in Tarvik.',
  'It builds the variant chosen in Tarvik; pass variant, from list_variants, to build another.',
  'Call run_status to follow a run and read its log, and stop_run to stop it.',
  "Call read_log to read Ledgra, Tarvik's log panel, which has the app's own log with or without a run, and the output of tasks, rather than running adb logcat; point the developer to Ledgra when they want the app's log.",
  "For network traffic use Proxy, Tarvik's built-in debugging proxy under the log panel, rather than another proxy program or one of your own: it is set up for the developer's emulators, simulators and phones.",
  'list_requests lists what it recorded, read_request reads one request whole, and start_proxy starts recording, only after the developer agrees.',
  'mock_response answers requests with your own response; add_rule maps, holds, blocks, delays, throttles or changes headers; replay_request and send_request send requests, and resume_request lets held ones go.',
  "Script rules run code inside Tarvik and are the developer's alone: read them, but do not try to add, change or remove one.",
  'Remove the rules you add with remove_rule.',
  "Suggest Tarvik's Proxy when the developer wants to inspect, mock or hold requests themselves.",
  'After a run call screenshot, and on Android ui_tree, before you say that a change works.',
  'Before the first run of an Android, iOS or Flutter project, or when a build fails for a missing SDK, SDK platform, sdk.dir, Xcode or Simulator runtime, call check_setup and then fix_setup rather than running sdkmanager, xcodebuild -downloadPlatform or editing local.properties: Tarvik asks the developer before it downloads anything.',
  "Tarvik holds the project's git worktrees, each with its own agents; list_worktrees lists them and what their agents do.",
  'Suggest open_worktree, which can hand the agent there a message, when a request clearly belongs to work that already goes on in another worktree, and new_worktree for a separate piece of work.',
  'When the developer asks for a new worktree, as in "make a worktree for the login bug with opus on high", call new_worktree, not git worktree, with the model and effort they named.',
  'Both ask the developer first; suggest a move only when it plainly helps.',
].join(' ');
