import type { PageGlobals } from '#core/bridge/hostApi.ts'

/** The host of this page, as the bridge has set it before any of our code ran. */
export const host = (globalThis as unknown as PageGlobals).ridavuz

/** What the Engine tells of a conversation. */
export interface EngineEvent {
  event: string
  item_id?: string
  payload: { delta?: string; item?: { id: string; kind: string; summary: string; detail?: string; status: string } }
}
