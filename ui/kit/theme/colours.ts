// Arithmetic on colours written as #rrggbb.

type Channels = [red: number, green: number, blue: number];

function channelsOf(colour: string): Channels {
  const digits = colour.replace('#', '');
  const channel = (start: number) => Number.parseInt(digits.slice(start, start + 2), 16);
  return [channel(0), channel(2), channel(4)];
}

function mapChannels(colour: string, change: (channel: number) => number): string {
  const digits = channelsOf(colour).map((channel) => Math.round(change(channel)).toString(16).padStart(2, '0'));
  return `#${digits.join('')}`;
}

/** The colour moved towards white by a fraction between 0 and 1. */
export function tintToward(colour: string, fraction: number): string {
  return mapChannels(colour, (channel) => channel + (255 - channel) * fraction);
}

/** The colour moved towards black by a fraction between 0 and 1. */
export function shadeToward(colour: string, fraction: number): string {
  return mapChannels(colour, (channel) => channel * (1 - fraction));
}

/** Relative luminance, as WCAG 2 defines it. */
function luminance(colour: string): number {
  const [red, green, blue] = channelsOf(colour);
  return 0.2126 * linear(red / 255) + 0.7152 * linear(green / 255) + 0.0722 * linear(blue / 255);
}

function linear(value: number): number {
  return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
}

export function contrastRatio(first: string, second: string): number {
  const both = [luminance(first), luminance(second)];
  return (Math.max(...both) + 0.05) / (Math.min(...both) + 0.05);
}

/** The text colour that reads best on the accent. */
export function accentForeground(accent: string): string {
  return contrastRatio(accent, '#ffffff') >= contrastRatio(accent, '#111111') ? '#ffffff' : '#111111';
}
