/** How the settings' address names a local project: its id holds a path, which has no place there. */
export function localProjectKey(id: string): string {
  let hash = 0x811c9dc5
  for (let at = 0; at < id.length; at++) hash = Math.imul(hash ^ id.charCodeAt(at), 0x01000193)
  return `l-${(hash >>> 0).toString(16).padStart(8, '0')}`
}

/** Any other one names a project of the account. */
export const isLocalProjectKey = (key: string): boolean => /^l-[0-9a-f]{8}$/.test(key)
