/** Which device and which build variant an agent means, and why. */
import type { DeviceInfo, VariantInfo } from '../../shared/devices.ts';

type Refused = { error: string; ambiguous?: true };

// Devices

type ChosenDevice = { device: DeviceInfo; reason: string };

function describeDevice({ name, kind, state, description, providerLabel, physical, id }: DeviceInfo): string {
  const running = { online: 'running', booting: 'starting' }[state as string];
  const resting = physical ? 'not connected' : 'not running';
  const facts = [physical ? `${providerLabel} device` : kind, description, running ?? resting, `id ${id}`];
  return `${name} (${facts.filter(Boolean).join(', ')})`;
}

export function deviceListing(devices: readonly DeviceInfo[]): string {
  if (devices.length === 0) return 'Tarvik lists no devices for this project.';
  return ['Devices:', ...devices.map((device) => `- ${describeDevice(device)}`)].join('\n');
}

export function chooseDevice(
  devices: readonly DeviceInfo[],
  selectedId: string | null,
  asked?: string,
): ChosenDevice | Refused {
  return asked === undefined ? usualDevice(devices, selectedId) : askedDevice(devices, asked);
}

function askedDevice(devices: readonly DeviceInfo[], asked: string): ChosenDevice | Refused {
  const text = asked.toLowerCase();
  const names = (match: (name: string) => boolean) => devices.filter(({ name }) => match(name.toLowerCase()));
  const exact = devices.filter(({ id }) => id === asked);
  const matches = firstFilled(
    exact,
    () => names((name) => name === text),
    () => names((name) => name.includes(text)),
  );
  const online = matches.filter(({ state }) => state === 'online');
  const device = matches.length === 1 ? matches[0] : online.length === 1 ? online[0] : undefined;
  if (device) return { device, reason: 'asked for' };
  if (matches.length === 0) return { error: `No device matches "${asked}". ${deviceListing(devices)}` };
  return { error: `More than one device matches "${asked}". Pass its id. ${deviceListing(matches)}` };
}

/** Watches and televisions run no phone app. */
const isElse = ({ providerLabel, description }: DeviceInfo) =>
  providerLabel === 'Apple' && /^(watchOS|tvOS|visionOS)\b/.test(description ?? '');

function usualDevice(devices: readonly DeviceInfo[], selectedId: string | null): ChosenDevice | Refused {
  const selected = devices.find(({ id }) => id === selectedId);
  const others = devices.filter((device) => !isElse(device));
  const online = others.filter(({ state }) => state === 'online');
  const choices: [DeviceInfo | undefined, string][] = [
    [selected?.state === 'online' ? selected : undefined, 'chosen in Tarvik and running'],
    [online.find(({ inside }) => inside), 'shown in Tarvik'],
    [online.find(({ physical }) => physical), 'connected'],
    [online[0], 'running'],
    [selected?.state === 'booting' ? selected : undefined, 'chosen in Tarvik and starting'],
    [others.find(({ state }) => state === 'booting'), 'starting'],
    [selected, selected?.physical ? 'chosen in Tarvik' : 'chosen in Tarvik; Tarvik starts it'],
  ];
  for (const [device, reason] of choices) if (device) return { device, reason };
  if (devices.length === 0) {
    return { error: 'Tarvik lists no devices for this project. Connect a phone, or make an emulator or simulator.' };
  }
  return { error: `No device is running and none is chosen in Tarvik. Pass device. ${deviceListing(devices)}` };
}

// Variants

export function variantListing(variants: readonly VariantInfo[], selectedId: string | null): string {
  if (variants.length === 0) return 'Tarvik found no build variants in this project.';
  const platforms = [...new Set(variants.map(({ providerLabel }) => providerLabel))];
  const line = ({ name, id, runnable }: VariantInfo) => {
    const facts = [`id ${id}`, id === selectedId && 'chosen in Tarvik', !runnable && 'a library, nothing to run'];
    return `- ${name} (${facts.filter(Boolean).join(', ')})`;
  };
  return platforms
    .flatMap((platform) => [`${platform}:`, ...variants.filter((one) => one.providerLabel === platform).map(line)])
    .join('\n');
}

/** What a run builds when it is given none. */
export function defaultVariant(
  variants: readonly VariantInfo[],
  providerId: string,
  selectedId: string | null,
): VariantInfo | undefined {
  const own = variants.filter((variant) => variant.providerId === providerId);
  return own.find(({ id }) => id === selectedId) ?? own.find(({ runnable }) => runnable) ?? own[0];
}

function chooseVariant(
  variants: readonly VariantInfo[],
  asked: string,
  selectedId: string | null,
  providerId?: string,
): { variant: VariantInfo } | Refused {
  const pool = providerId === undefined ? variants : variants.filter((variant) => variant.providerId === providerId);
  const text = asked.toLowerCase();
  const having = (match: (variant: VariantInfo) => boolean) => () => pool.filter(match);
  let matches = firstFilled(
    pool.filter(({ id }) => id === asked),
    having(({ name }) => name.toLowerCase() === text),
    having(({ scheme }) => scheme?.toLowerCase() === text),
    having(({ name }) => name.toLowerCase().includes(text)),
  );
  if (matches.length === 0) {
    const platform = providerId !== undefined && pool[0] ? ` for ${pool[0].providerLabel}` : '';
    return { error: `No variant matches "${asked}"${platform}. ${variantListing(pool, selectedId)}` };
  }
  /** Each narrows only while more than one is left. */
  const narrow = (fewer: VariantInfo[], fits: boolean) => {
    if (matches.length > 1 && fits) matches = fewer;
  };
  const selected = matches.filter(({ id }) => id === selectedId);
  narrow(selected, selected.length === 1);
  const runnable = matches.filter((variant) => variant.runnable);
  narrow(runnable, runnable.length > 0);
  const debug = matches.filter(
    ({ configuration, buildType }) => (configuration ?? buildType)?.toLowerCase() === 'debug',
  );
  narrow(debug, debug.length === 1);

  const [variant, ...others] = matches;
  if (others.length > 0) {
    const error = `More than one variant matches "${asked}". Pass its name or id. ${variantListing(matches, selectedId)}`;
    return { error, ambiguous: true };
  }
  return variant!.runnable ? { variant: variant! } : { error: `${variant!.name} is a library: it has nothing to run.` };
}

// Both

type Wanted = { device?: string; variant?: string };
type ChosenTarget = ChosenDevice & {
  variant?: VariantInfo;
  /** Only where one was asked for. */ variantId?: string;
};

/** The device to run on, and the variant for it. */
export function chooseTarget(
  { devices, selectedDevice }: { devices: readonly DeviceInfo[]; selectedDevice: string | null },
  { variants, selectedVariant }: { variants: readonly VariantInfo[]; selectedVariant: string | null },
  asked: Wanted,
): ChosenTarget | Refused {
  const usual = chooseDevice(devices, selectedDevice, asked.device);
  if (asked.variant === undefined) {
    if ('error' in usual) return usual;
    return { ...usual, variant: defaultVariant(variants, usual.device.providerId, selectedVariant) };
  }
  const choose = (provider?: string) => chooseVariant(variants, asked.variant!, selectedVariant, provider);
  if (asked.device !== undefined) {
    if ('error' in usual) return usual;
    const found = choose(usual.device.providerId);
    return 'error' in found ? found : { ...usual, ...found, variantId: found.variant.id };
  }
  let found = choose();
  // The same name may stand for an app on two platforms: the usual device decides.
  if ('error' in found && found.ambiguous && 'device' in usual) found = choose(usual.device.providerId);
  if ('error' in found) return found;
  const { variant } = found;
  if ('device' in usual && usual.device.providerId === variant.providerId) {
    return { ...usual, variant, variantId: variant.id };
  }
  const own = devices.filter(({ providerId }) => providerId === variant.providerId);
  const device = chooseDevice(own, selectedDevice);
  if ('error' in device) return { error: `${variant.name} is built for ${variant.providerLabel}. ${device.error}` };
  return { ...device, variant, variantId: variant.id };
}

function firstFilled<T>(first: T[], ...later: (() => T[])[]): T[] {
  if (first.length > 0) return first;
  for (const next of later) {
    const found = next();
    if (found.length > 0) return found;
  }
  return [];
}
