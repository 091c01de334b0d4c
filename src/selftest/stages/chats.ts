import type { Hand } from '../hand.ts';
import type { Stage } from '../selftest.ts';

const STAGE = 'chats: new, reply, permission, rename, pin, delete';
const GREETING =
  'Hello there, this first message is long enough that the start of the reply to it runs well past the edge of the panel';

/** The life of a chat: an agent answers in it and asks for leave, it is renamed, pinned, left, found again and deleted. */
export const chats: Stage = {
  needs: ['folder'],
  async run({ evaluate, problems }) {
    const seen = await evaluate(STAGE, talk, GREETING);
    if (typeof seen.error === 'string') {
      problems.push(seen.error);
      return { chatWork: seen };
    }
    const check = (problem: string, ...seen: unknown[]) => problems.unless(!seen.includes(false), problem);
    check(
      "the rail's Chats button did not swap the projects for the chats, or the panel was not titled Chats",
      seen.chatsSwitch,
    );
    check('New chat did not open an empty chat in a folder of its own', seen.chatEmptyAtFirst, seen.chatFolderMade);
    check('the Workspaces panel does not show the open chat as a row of its own', seen.chatOneRow);
    check(
      'a message in a chat was not answered in the conversation, or it opened a shell',
      seen.chatBubble,
      seen.chatReplied,
      seen.chatNoShell,
    );
    check("a chat's row took more than one line, or carried a mark", seen.chatRowFits, seen.chatRowPlain);
    check(
      "a chat's permission question was not shown, or its answer did not reach the agent",
      seen.chatAsked,
      seen.chatRowAsks,
      seen.chatAllowed,
    );
    check('renaming a chat in its row did not change the row and the conversation', seen.chatRenamed);
    check('pinning a chat did not move it under Pinned, or unpinning did not move it back', seen.chatPinned);
    check(
      'going to Workspaces lost the chat, or the Chats button did not bring it back',
      seen.chatClosed,
      seen.chatReopened,
    );
    check('deleting a chat left its folder or its row behind', seen.chatDeleted);
    return { chatWork: seen };
  },
};

async function talk({ sleep, until, find, all, text, show, type }: Hand, greeting: string) {
  const NAME = 'Smoke chat';
  const LONG = 60;
  const side = (selector: string) => find(`.side-slot ${selector}`);
  const stripe = (title: string) => all('.stripe-button').find((button) => button.title === title);
  const chat = (selector: string) => find(`.chats-section ${selector}`);
  const replies = (words: string) => all('.chats-section .reply .prose').some((reply) => text(reply).includes(words));
  const row = (selector = '') => side(`.chat-item ${selector}`);
  const enter = (field: Element) =>
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }));
  const count = async () => (await tarvik.terminal.list()).length;
  const isListed = async (id: string) => (await tarvik.chats.list()).includes(id);

  const say = async (words: string) => {
    const field = await until(() => chat('.composer textarea'));
    if (!field) return;
    type(field, words);
    await sleep(50);
    enter(field);
  };
  const choose = async (label: string) => {
    const at = { bubbles: true, cancelable: true, clientX: 120, clientY: 120 };
    side('.chat-item')?.dispatchEvent(new MouseEvent('contextmenu', at));
    const labels = () => all('.menu[role="menu"] .item .label');
    const item = await until(() => labels().find((candidate) => text(candidate).startsWith(label)));
    item?.closest<HTMLElement>('.item')?.click();
  };

  if (!(await show('Workspaces'))) return { error: 'no Workspaces button on the stripe' };
  if (!(await until(() => side('.open-project-row'))) || !stripe('Chats'))
    return { error: 'the rail does not offer Chats, or the panel no Open project' };
  if (find('.toolbar .workspace-switch')) return { error: 'the toolbar still has the Code or Chat switch' };
  const wasTitled = text(side('.tw-title')) === 'Workspaces';
  const shells = await count();
  stripe('Chats')!.click();
  await until(() => side('.new-chat-row'));
  const isSwapped = () =>
    side('.new-chat-row') !== null &&
    side('.open-project-row') === null &&
    text(side('.tw-title')) === 'Chats' &&
    stripe('Chats')?.getAttribute('aria-pressed') === 'true';
  const chatsSwitch = wasTitled && Boolean(await until(isSwapped));

  side('.new-chat-row')?.click();
  const conversation = await until(() => chat('.conversation'));
  if (!conversation) return { error: 'New chat did not open the chats section' };
  const id = conversation.dataset.chat!;
  const chatEmptyAtFirst = conversation.classList.contains('empty');
  const chatOneRow = Boolean(await until(() => all('.side-slot .chat-item').length === 1));
  const chatFolderMade = await isListed(id);

  await say(greeting);
  const chatBubble = Boolean(await until(() => text(chat('.user .bubble')) === greeting));
  const chatReplied = Boolean(await until(() => replies('Stand-in reply to Hello there'), LONG));
  const chatNoShell = (await count()) === shells;
  await until(() => row('.chat-name') && !row('.chat-state'));
  const [box, name] = [side('.chat-item'), row('.chat-name')].map((element) => element?.getBoundingClientRect());
  const chatRowFits = !row('.chat-state') && box!.height <= 32 && name!.right <= box!.right + 0.5;
  const chatRowPlain = row('.chat-open svg') === null;

  await say('Please write a file');
  const chatAsked = Boolean(await until(() => chat('.card'), LONG));
  const chatRowAsks = Boolean(await until(() => text(row('.chat-state')) === 'asks you'));
  // A question that has just come up takes no click.
  await sleep(1_000);
  all('.chats-section .card button')
    .find((button) => text(button) === 'Allow')
    ?.click();
  const chatAllowed = Boolean(await until(() => replies('Wrote smoke.txt.'), LONG)) && chat('.card') === null;

  await choose('Rename');
  const field = await until(() => row('.chat-rename input'));
  if (!field) return { error: 'Rename did not put a field in the chat row' };
  type(field, NAME);
  enter(field);
  const isRenamed = () => text(row('.chat-name')) === NAME && chat('.conversation')?.ariaLabel === NAME;
  const chatRenamed = Boolean(await until(isRenamed));

  const headings = () => all('.side-slot .chat-heading').map(text);
  row('.chat-actions .row-more')?.click();
  const pinned = await until(() => side('.chat-item')?.dataset.pinned === 'true' && headings()[0] === 'Pinned');
  row('.chat-actions .row-more')?.click();
  const unpinned = await until(() => side('.chat-item')?.dataset.pinned === undefined && headings().length === 0);
  const chatPinned = Boolean(pinned && unpinned);

  stripe('Workspaces')?.click();
  const isLeft = await until(() => !find('.chats-section'));
  const chatClosed = Boolean(isLeft) && (await isListed(id)) && !find('.chats-section .tab');
  stripe('Chats')?.click();
  const isBack = await until(() => chat('.conversation')?.dataset.chat === id);
  const chatReopened = Boolean(isBack) && replies('Wrote smoke.txt.');

  await choose('Delete Chat');
  (await until(() => find('.btn.primary.danger')))?.click();
  const isGone = await until(async () => !(await isListed(id)), LONG);
  const chatDeleted = Boolean(isGone && (await until(() => !side('.chat-item'))));
  // As it was before.
  await show('Workspaces');
  return {
    chatsSwitch,
    chatEmptyAtFirst,
    chatOneRow,
    chatFolderMade,
    chatBubble,
    chatReplied,
    chatNoShell,
    chatRowFits,
    chatRowPlain,
    chatAsked,
    chatRowAsks,
    chatAllowed,
    chatRenamed,
    chatPinned,
    chatClosed,
    chatReopened,
    chatDeleted,
  };
}
