// How git gets the token: it asks a script, which reads it from the environment. The token so stands in no argument,
// no address and no file.

import { existsSync, mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { perRun } from '#platform';
import { userDataPath, writeFileAtomic } from '#services/base';
import { githubWeb } from '../addresses';

const ENV_TOKEN_NAME = 'OSKAVEL_GH_TOKEN';

const helper = perRun(() => ({ written: false }));

/** The variables for a git that is to sign in to GitHub with the token. */
export function buildAuthenticatedEnv(token: string): Record<string, string> {
  const inherited = Number(process.env.GIT_CONFIG_COUNT) || 0;
  return {
    GIT_ASKPASS: ensureAskpassHelper(),
    [ENV_TOKEN_NAME]: token,
    // The user's credential helpers would offer a stale password first, and would store the token in the clear.
    GIT_CONFIG_COUNT: `${inherited + 1}`,
    [`GIT_CONFIG_KEY_${inherited}`]: `credential.${githubWeb()}.helper`,
    [`GIT_CONFIG_VALUE_${inherited}`]: '',
  };
}

function ensureAskpassHelper(): string {
  const path = userDataPath('github', 'askpass.sh');
  if (helper().written && existsSync(path)) return path;
  mkdirSync(dirname(path), { recursive: true });
  writeFileAtomic(path, helperBody(), { mode: 0o700 });
  helper().written = true;
  return path;
}

/**
 * Git's prompt reads `Password for 'https://user@host': `, sometimes with a path. Windows gets this script too, and
 * git runs it with its own shell: before a batch file began, cmd.exe would have run what a crafted address holds.
 */
function helperBody(): string {
  const { protocol, host } = new URL(githubWeb());
  return `#!/bin/sh
# The Oskavel GIT_ASKPASS helper. The token is read from the variable ${ENV_TOKEN_NAME}.
case $1 in
  "Username for '${protocol}//"*) answer=x-access-token ;;
  "Password for '${protocol}//"*) answer=$${ENV_TOKEN_NAME} ;;
  *) answer= ;;
esac
address=\${1#*//}
address=\${address%"': "}
authority=\${address%%/*}
[ "\${authority##*@}" = '${host}' ] || answer=
# A user name can be made to look like a host and a path.
case $address in */*@*) answer= ;; esac
printf '%s\\n' "$answer"
`;
}
