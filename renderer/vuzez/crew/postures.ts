/** How much a Vuzez may do without asking. */

/** The later, the more. */
export const PERMISSION_POSTURES = ['ask', 'accept_edits', 'auto_review', 'full_access'] as const
export type PermissionPosture = (typeof PERMISSION_POSTURES)[number]

/** However it is spelt; null for any other word. */
export function toPermissionPosture(value: unknown): PermissionPosture | null {
  const word = typeof value === 'string' ? value.trim().toLowerCase().replaceAll('-', '_') : null
  return PERMISSION_POSTURES.find((posture) => posture === word) ?? null
}

/** Whom it sends out may never do more than itself. */
export function clampPosture(
  parent: PermissionPosture | null | undefined,
  child: PermissionPosture | null | undefined,
): PermissionPosture {
  const most = parent ?? 'full_access'
  const wanted = child ?? most
  return PERMISSION_POSTURES.indexOf(wanted) <= PERMISSION_POSTURES.indexOf(most) ? wanted : most
}
