/** Where the agent has no more rights than to ask. */
import type { HostState } from '#core/records/hostState.ts'
import type { WorkspaceInfo } from './types.ts'

type Host = Pick<HostState, 'homeFolder' | 'scratchFolder'>

/** An Engine that doesn't say which folder it speaks of means the window's. */
export const isScratchFolder = (info: WorkspaceInfo | null, { homeFolder, scratchFolder }: Host): boolean =>
  info?.folder ? info.folder === scratchFolder : homeFolder === true

/** The person hasn't said that they trust it. About the scratch folder nobody is asked. */
export const isUntrusted = (info: WorkspaceInfo | null, host: Host): boolean =>
  info?.trusted === false && !isScratchFolder(info, host)
