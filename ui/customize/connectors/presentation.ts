// How a connector and the content of its resources are shown.

import type { McpAuthStatus, McpResourceContent, McpServerView } from '#bridge';
import type { Tone } from '#ui/kit';

/** No vector images: they can hold scripts and links. */
const SAFE_RASTER_MIME_TYPES = new Set(['image/png', 'image/jpeg', 'image/gif', 'image/webp', 'image/avif']);

const AUTH_TONES: Partial<Record<McpAuthStatus, Tone>> = { connected: 'success', error: 'error', expired: 'error' };

type McpPreviewItem = { uri: string; mimeType: string } & (
  | { kind: 'text'; text: string }
  | { kind: 'image'; dataUrl: string }
  | { kind: 'metadata'; byteEstimate: number }
);

export function statusBadge({ status, error }: McpServerView): { tone: Tone; label: string; detail?: string } {
  if (status === 'connected') return { tone: 'success', label: 'Connected' };
  if (status === 'connecting') return { tone: 'warning', label: 'Connecting' };
  if (status === 'error') return { tone: 'error', label: 'Error', detail: error };
  // A plugin's server that waits for approval says here how to give it.
  return { tone: 'muted', label: 'Disconnected', detail: error };
}

export function authBadge({ auth, authStatus }: McpServerView): { tone: Tone; label: string } | undefined {
  return auth === 'none' ? undefined : { tone: AUTH_TONES[authStatus] ?? 'accent', label: `${auth}: ${authStatus}` };
}

export function classifyMcpResourceContent({ uri, text, blob = '', ...content }: McpResourceContent): McpPreviewItem {
  const mimeType = content.mimeType?.trim().toLowerCase() || 'application/octet-stream';
  if (text !== undefined) return { kind: 'text', uri, mimeType, text };
  if (SAFE_RASTER_MIME_TYPES.has(mimeType)) {
    return { kind: 'image', uri, mimeType, dataUrl: `data:${mimeType};base64,${blob}` };
  }
  return { kind: 'metadata', uri, mimeType, byteEstimate: Math.floor((blob.length * 3) / 4) };
}

export function canOpenMcpResourceExternally(uri: string): boolean {
  if (!URL.canParse(uri)) return false;
  const { protocol, username, password } = new URL(uri);
  return (protocol === 'http:' || protocol === 'https:') && !username && !password;
}
