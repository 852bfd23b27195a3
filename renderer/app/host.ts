/** What the bridge offers this first page. */
export interface Host {
  state(): Promise<HostState>
  onState(hear: (state: HostState) => void): () => void
  request(envelope: { method: string; path: string; body?: unknown }): Promise<{ status: number; body: unknown }>
  subscribe(subscription: { threadId: string; since: number }, hear: (event: StreamEvent) => void): Promise<() => void>
  firstFrame(): void
}

export interface HostState {
  engine: { state: 'starting' | 'ready' | 'unavailable'; message: string | null; folder: string | null }
}

export interface StreamEvent {
  seq: number
  event: string
  item_id?: string
  payload: { delta?: string; item?: { id: string; kind: string; summary: string; detail?: string; status: string } }
}

export const host = (globalThis as unknown as { ridavuz: Host }).ridavuz
