/**
 * What stages of the self-test find when the program starts. A subject brings its own here: a function that writes into
 * the places of the run (the home and the profile of the program, programs on its PATH) and answers what the program's
 * environment has to say of it. A stage reads its profile from `test.profile`.
 */
import { join } from 'node:path';
import { makeProfile, makePrograms, makeRepository } from './fixture.js';
import { makePhone } from './phone.js';

function repository({ fixture }) {
  makeRepository(fixture);
  return { TARVIK_SMOKE_FOLDER: fixture, TARVIK_SMOKE_GIT: '1' };
}

function agents({ programs, home }) {
  makePrograms(programs, home);
  return {
    CLAUDE_CONFIG_DIR: join(home, '.claude'),
    TARVIK_SMOKE_AGENT_BIN: programs,
    TARVIK_SMOKE_CHAT_AGENT: join(programs, 'claude'),
  };
}

const formerProfile = ({ profile }) => makeProfile(profile);

const phone = ({ sdk }) => makePhone(sdk);

export const props = (wanted) => [
  formerProfile,
  agents,
  ...(wanted.folder ? [repository] : []),
  ...(wanted.phone ? [phone] : []),
];
