/** Asking for the dialogs about the people of a shared conversation, and what was sent to whom. */
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'

export type GroupDialogRequest =
  | { kind: 'invite' | 'leave' | 'members'; conversationId: string }
  | { kind: 'remove'; conversationId: string; personId: string; name: string }

const dialog = createStore<{ request: GroupDialogRequest | null }>(() => ({ request: null }))

export const openGroupDialog = (request: GroupDialogRequest | null): void => dialog.setState({ request })
export const useGroupDialog = (): GroupDialogRequest | null => useStore(dialog, ({ request }) => request)

/** By invitation. The platform may tell neither again; they are forgotten with the page. */
const invites = new Map<string, { email: string; link: string | null }>()

export const rememberInviteEmail = (invite: string, email: string, link: string | null): void =>
  void invites.set(invite, { email, link })
export const rememberedInviteEmail = (invite: string): string | null => invites.get(invite)?.email ?? null
export const rememberedInviteLink = (invite: string): string | null => invites.get(invite)?.link ?? null
