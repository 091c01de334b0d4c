import { execFile } from 'node:child_process';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { workflow } from '../workflow.ts';

const run = promisify(execFile);
/** What the device's own installer writes into its log. */
const INSTALLED = '"Attempting credentials installation, has ca cert? true, has user cert? false"';

type Begun = {
  certSkipped?: string;
  error?: string;
  certDevice?: string;
  certName?: string;
  certWatching?: boolean;
  certWaiting?: boolean;
};

/** A certificate that somebody installs by hand is noticed, and the set-up goes on by itself. */
export const androidCertificate = workflow('android certificate', async (test) => {
  const { evaluate, problems } = test;
  const begun = await evaluate(
    'proxy: an Android certificate installed by hand is noticed',
    async (hand): Promise<Begun> => {
      const { until, find, all, text, show } = hand;
      const device = (await tarvik.getDevices()).find(
        ({ providerId, physical, state }) => providerId === 'android' && !physical && state === 'online',
      );
      if (!device) return { certSkipped: 'no Android emulator running' };
      const { id, name } = device;
      if ((await tarvik.proxy.status()).running) await tarvik.proxy.stop();
      const target = (await tarvik.proxy.start([id])).targets.find(({ deviceId }) => deviceId === id);
      if (!target || target.trust === 'system') {
        await tarvik.proxy.stop();
        return target
          ? { certSkipped: `${name} can be rooted, so it is set up for you` }
          : { error: `the proxy did not take ${name}` };
      }
      await show('Proxy (Beta)');
      const setup = await until(() => find(`.proxy .chip[data-target="${CSS.escape(id)}"] .setup`));
      if (!setup) return { error: `no setup button on the chip of ${name}` };
      setup.click();
      const copy = await until(
        () => all('.proxy-setup-popover button').find((button) => text(button) === 'Copy to device'),
        20,
      );
      if (!copy) return { error: 'the setup did not offer Copy to device' };
      copy.click();
      const watching = await until(async () =>
        (await tarvik.proxy.status()).targets.some(({ deviceId, watching }) => deviceId === id && watching),
      );
      const certWaiting = find('.proxy-setup-popover [data-install-waiting]') !== null;
      return { certDevice: id, certName: name, certWatching: watching === true, certWaiting };
    },
  );
  if (problems.skipping) return {};
  if (begun.certSkipped) console.log(`SMOKE: Android certificate stage skipped: ${begun.certSkipped}`);
  if (begun.error) problems.push(`android certificate: ${begun.error}`);
  if (begun.certSkipped || begun.error) return begun;

  const sdk = process.env['ANDROID_HOME'] || join(homedir(), 'Library/Android/sdk');
  const adb = join(sdk, 'platform-tools/adb');
  const { stdout } = await run(adb, ['devices']);
  for (const [serial = '', state] of stdout.split('\n').map((line) => line.trim().split(/\s+/))) {
    if (!serial.startsWith('emulator-') || state !== 'device') continue;
    await run(adb, ['-s', serial, 'shell', 'log', '-t', 'CertInstaller', '-p', 'd', INSTALLED]);
  }
  const done = await evaluate(
    'proxy: the certificate going in moves the setup on',
    async ({ until, sleep, find, text }, id) => {
      const target = async () => (await tarvik.proxy.status()).targets.find(({ deviceId }) => deviceId === id);
      const certInstalled = (await until(async () => (await target())?.trust === 'installed')) === true;
      await sleep(300);
      const certStoppedWatching = !(await target())?.watching;
      return {
        certInstalled,
        certStoppedWatching,
        certSaid: text(find('.proxy-setup-popover')).includes('Installed on'),
      };
    },
    begun.certDevice,
  );
  await test.shot('proxy-android-installed');
  await evaluate('proxy: the Android device put back', async ({ press }) => {
    press({ code: 'Escape', key: 'Escape' });
    return { stopped: !(await tarvik.proxy.stop()).running };
  });
  problems.unless(
    begun.certWatching && begun.certWaiting,
    `Copy to device did not start watching ${begun.certName} for the install, or did not say so`,
  );
  problems.unless(
    done.certInstalled && done.certStoppedWatching && done.certSaid,
    `the certificate going in on ${begun.certName} did not move its setup on: ${JSON.stringify(done)}`,
  );
  return { ...begun, ...done };
});
