import { resolve } from 'node:path';
import { Message, sessionBus, Variant } from '@jellybrick/dbus-next';
import { expect, onTestFinished, test, vi } from 'vitest';
import { SecretService } from '../../src/desktop/secret-service.ts';
import { OwnKeyring } from './own-keyring.ts';

const HOST = resolve(import.meta.dirname, '../../out/main/keyring-host.js');

test('a keyring keeps secrets, and tells why it does not', async () => {
  const own = await OwnKeyring.start();
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', own.env.DBUS_SESSION_BUS_ADDRESS);
  onTestFinished(() => void vi.unstubAllEnvs());
  const keyring = new SecretService(HOST);

  expect(await keyring.exists()).toBe(false);
  await expect(keyring.get('Test', 'one')).rejects.toMatchObject({ absent: true });
  await expect(keyring.set('Test', 'one', 'a')).rejects.toMatchObject({ absent: true });

  await own.open();
  expect(await keyring.exists()).toBe(true);
  expect(await keyring.get('Test', 'one')).toBe(null);
  await Promise.all([keyring.set('Test', 'one', 'a "b"\n'), keyring.set('Test', 'two', 'c')]);
  expect(await keyring.get('Test', 'one')).toBe('a "b"\n');
  await keyring.delete('Test', 'two');
  await keyring.delete('Test', 'two');
  expect(await keyring.get('Test', 'two')).toBe(null);

  await own.lock();
  expect(await keyring.exists()).toBe(true);
  await expect(keyring.get('Test', 'one')).rejects.toMatchObject({ absent: false });

  await own.end();
  expect(await keyring.exists()).toBe(false);
  await expect(keyring.get('Test', 'one')).rejects.toMatchObject({ absent: true });
});

test('one that answers only when the person has decided is waited for, and asked once', async () => {
  const own = await OwnKeyring.start();
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', own.env.DBUS_SESSION_BUS_ADDRESS);
  onTestFinished(() => void vi.unstubAllEnvs());
  // As KeePassXC does: a search opens its window, and finds nothing when that is closed.
  const bus = sessionBus({ busAddress: own.env.DBUS_SESSION_BUS_ADDRESS });
  const asked: string[] = [];
  bus.addMethodHandler((question) => {
    const { member } = question;
    const reply = (signature: string, body: unknown[]) =>
      void bus.send(Message.newMethodReturn(question, signature, body));
    if (member === 'ReadAlias') reply('o', ['/org/freedesktop/secrets/collection/mine']);
    else if (member === 'Get') reply('v', [new Variant('b', true)]);
    else if (member === 'SearchItems') setTimeout(reply, 3_000, 'aoao', [[], []]);
    else return false;
    asked.push(member);
    return true;
  });
  await bus.requestName('org.freedesktop.secrets', 0);
  await expect(new SecretService(HOST).get('Test', 'one')).rejects.toMatchObject({
    message: 'The keyring stayed locked.',
    absent: false,
  });
  expect(asked).toEqual(['ReadAlias', 'SearchItems', 'Get']);
  bus.disconnect();
  await own.end();
});
