/*
 * Draws three icons, each as a light or a dark image according to the theme mode in the settings
 * store. Any mode other than 'dark' gets the light one.
 */
import { useEffect } from 'react';
import { useSettingsStore } from '#ui/state';
import connectAppsDark from './icons/connect-apps-dark.svg';
import connectAppsLight from './icons/connect-apps-light.svg';
import plugInsDark from './icons/plug-ins-dark.svg';
import plugInsLight from './icons/plug-ins-light.svg';
import skillsTeacherDark from './icons/skills-teacher-dark.svg';
import skillsTeacherLight from './icons/skills-teacher-light.svg';

export const ConnectAppsIcon = () => <ThemedIcon light={connectAppsLight} dark={connectAppsDark} />;
export const SkillsTeacherIcon = () => <ThemedIcon light={skillsTeacherLight} dark={skillsTeacherDark} />;
export const PlugInsIcon = () => <ThemedIcon light={plugInsLight} dark={plugInsDark} />;

function ThemedIcon({ light, dark }: { light: string; dark: string }) {
  // The empty alt and aria-hidden keep the image from screen readers, as it only decorates.
  return <img src={useThemedIcon(light, dark)} alt="" aria-hidden width={36} height={36} draggable={false} />;
}

/**
 * Shared by all icons for as long as the module lives, so mounting one again does not request its
 * images again.
 */
const requested = new Set<string>();

/** Both images are loaded in advance, so that none is missing for a moment when the mode changes. */
function useThemedIcon(light: string, dark: string): string {
  useEffect(() => {
    for (const src of [light, dark].filter((url) => !requested.has(url))) {
      requested.add(src);
      // Properties are assigned in the order written, so decoding is set before src starts the
      // load.
      Object.assign(new Image(), { decoding: 'async', src });
    }
  }, [light, dark]);
  return useSettingsStore(({ settings }) => (settings.themeMode === 'dark' ? dark : light));
}
