import {
  emptySandboxOverlay,
  parseSandboxOverlay,
  SANDBOX_OVERLAY_MAX_BYTES,
  SANDBOX_OVERLAY_PATH,
  type SandboxOverlay,
  stripTomlComment,
} from '#core/sandbox/overlay.ts'
import { type Inside, PathRefused } from '#engine/workspace/paths.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'

export interface FolderRules extends SandboxOverlay {
  /** What is wrong with the folder's file. Then these are the tightest rules there are. */
  mistake: string | null
}

export async function readRules(inside: Inside, files: Workspaces['files']): Promise<FolderRules> {
  let text = ''
  try {
    // A character that is cut at the end takes up to three bytes with it.
    const file = await files.look(inside, SANDBOX_OVERLAY_PATH, SANDBOX_OVERLAY_MAX_BYTES + 4)
    if (file.encoding !== 'utf-8') return tightest('', 'sandbox.toml is not text')
    text = file.content
  } catch (error) {
    if (!(error instanceof PathRefused)) throw error
    const isMissing = error.why === 'not_found' || error.why === 'not_a_folder'
    return isMissing ? { ...emptySandboxOverlay, mistake: null } : tightest('', error.message)
  }
  const read = parseSandboxOverlay(text)
  return read.ok ? { ...read.overlay, mistake: null } : tightest(text, read.error)
}

const tightest = (text: string, mistake: string): FolderRules => ({
  ...emptySandboxOverlay,
  extends: 'strict',
  restrict_network: true,
  deny: whatItMeansToDeny(text),
  mistake,
})

/** A slip of the keyboard must not open what the person has closed: whatever stands behind "deny" may be a pattern. */
function whatItMeansToDeny(text: string): string[] {
  const plain = text.split('\n').map(stripTomlComment).join('\n')
  const lists = [...plain.matchAll(/^[^\S\n]*deny\b([^\]]*)/gm)].map(([, list]) => list!)
  return lists.flatMap((list) => list.split(/[\s"'=,[]+/)).filter((word) => /\w/.test(word))
}
