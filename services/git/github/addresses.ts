// Where GitHub is. Tests put a stand-in in its place through the environment, which also reaches the built program.

import { mayCarryToken } from '#services/base';

const CALLBACK_PORTS = [9876, 9877, 9878];

/** The origin of the web pages, and of clones and pushes. */
export function githubWeb(): string {
  return standIn('OSKAVEL_GITHUB_WEB')?.origin ?? 'https://github.com';
}

/** What stands before every REST path, and before "/graphql". */
export function githubApi(): string {
  return standIn('OSKAVEL_GITHUB_API')?.href.replace(/\/$/, '') ?? 'https://api.github.com';
}

/** The loopback ports that a sign-in tries, in order. 0 is any free one. */
export function callbackPorts(): number[] {
  return process.env.OSKAVEL_GITHUB_CALLBACK_PORTS?.split(',').map(Number) ?? CALLBACK_PORTS;
}

function standIn(variable: string): URL | undefined {
  const address = process.env[variable];
  if (!address) return undefined;
  const url = URL.canParse(address) ? new URL(address) : undefined;
  if (url && mayCarryToken(url)) return url;
  throw new Error(`${variable} must be an https address, or an http address on this machine`);
}
