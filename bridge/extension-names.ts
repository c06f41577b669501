// The ids of skills and imported plugins. The interface needs them to foresee which plugin an import would replace.

/** Empty when the name has no letter from a to z and no digit. */
export function extensionSlug(name: string): string {
  return name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
}

export function bundlePluginId(bundleName: string): string {
  return extensionSlug(bundleName) || 'cc-plugin';
}
