// Where GitHub is. Tests put a stand-in in its place through the environment, which also reaches the built program.

const CALLBACK_PORTS = [9876, 9877, 9878];

/** The origin of the web pages, and of clones and pushes. */
export function githubWeb(): string {
  return process.env.OSKAVEL_GITHUB_WEB || 'https://github.com';
}

/** What stands before every REST path, and before "/graphql". */
export function githubApi(): string {
  return process.env.OSKAVEL_GITHUB_API || 'https://api.github.com';
}

/** The loopback ports that a sign-in tries, in order. 0 is any free one. */
export function callbackPorts(): number[] {
  return process.env.OSKAVEL_GITHUB_CALLBACK_PORTS?.split(',').map(Number) ?? CALLBACK_PORTS;
}
