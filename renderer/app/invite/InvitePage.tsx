export function InvitePage(_: { token: string; onDone(): void }) {
  return null
}
