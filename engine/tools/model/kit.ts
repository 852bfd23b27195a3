import type { Clock } from '#core/clock.ts'
import type { Place } from '#engine/tools/deeds/deed.ts'
import { enterFenced } from '#engine/tools/fence/fence.ts'
import type { ToolCall } from '#engine/tools/tool.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import { createPerThread } from './perThread.ts'

/** What a conversation knows of a file. */
export interface Seen {
  revision: string
  /** It has read all lines up to this one; Infinity stands for the whole file. */
  upTo: number
}

/** What the tools of all conversations share. */
export interface Kit {
  workspaces: Workspaces
  clock: Clock
  /** By real path. */
  seen(thread: string): Map<string, Seen>
  placeOf(call: ToolCall): Promise<Place>
}

export function createKit({ workspaces, clock }: Pick<Kit, 'workspaces' | 'clock'>): Kit {
  return {
    workspaces,
    clock,
    seen: createPerThread(() => new Map<string, Seen>()),
    async placeOf({ turn, id }) {
      const fence = await enterFenced(workspaces, turn.workspace!, turn.posture(), turn.bounds?.())
      return { turn, workspaces, fence, callId: id }
    },
  }
}
