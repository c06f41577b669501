/** The back end's environment with `given` laid over it. */
export function environmentWith(
  given: Record<string, string> = {},
  platform: string = process.platform,
): NodeJS.ProcessEnv {
  // Names ignore case on Windows, and of `PATH` and `Path` a child receives only one.
  const identity = (name: string) => (platform === 'win32' ? name.toUpperCase() : name);
  const variables = [...Object.entries(process.env), ...Object.entries(given)];
  return Object.fromEntries(new Map(variables.map((variable) => [identity(variable[0]), variable])).values());
}
