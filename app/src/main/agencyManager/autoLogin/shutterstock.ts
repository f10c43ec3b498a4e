import type { Driver } from './runner.ts';
import { createFormScript, toInvalidScript } from './signInTools.ts';

export const shutterstock: Driver = {
  buildFormScript: createFormScript((page, username, password) => page.signIn(username, password)),
  invalidScript: toInvalidScript(
    /incorrect|invalid|wrong|doesn.t match|not recognized|unable to (log|sign) in|no account/i,
    'input[type=password]',
  ),
};
