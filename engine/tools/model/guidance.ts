/** AGENTS.md: what people have written down for agents, in a folder that the person trusts. */
import { join } from 'node:path'
import type { Turn } from '#engine/agent/provider.ts'
import { readFile } from '#engine/tools/deeds/look.ts'
import { foldersAround } from '#engine/tools/fence/closed.ts'
import { enterFenced } from '#engine/tools/fence/fence.ts'
import { repositoryOf } from '#engine/workspace/repository.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import { createPerThread } from './perThread.ts'

const name = 'AGENTS.md'
/** So many bytes of each file are read. */
export const longestGuidance = 32 * 1024

/** From the repository's root down to the folder, nearest last. */
async function placesOf(folder: string): Promise<string[]> {
  const top = (await repositoryOf(folder)) ?? folder
  return [folder, ...foldersAround(folder, top)].reverse()
}

export interface GuidanceFile {
  path: string
  bytes: number
  /** Only so much of it is read. */
  most: number
}

/** What a conversation that works there is told of, if the person trusts the folder. */
export async function guidanceIn(workspaces: Workspaces, folder: string): Promise<GuidanceFile[]> {
  const found = (await placesOf(folder)).map(async (place) => {
    const { inside } = await enterFenced(workspaces, place, 'ask')
    const file = await workspaces.files.look(inside, name, 1).catch(() => null)
    return file ? [{ path: join(place, name), bytes: file.size, most: longestGuidance }] : []
  })
  return (await Promise.all(found)).flat()
}

export function createGuidance(workspaces: Workspaces) {
  const conversations = createPerThread(() => ({ knowsIt: false }), 1000)

  /** Each has a row that shows it being read. */
  async function read(turn: Turn, folder: string): Promise<string> {
    const texts: string[] = []
    for (const place of await placesOf(folder)) {
      const fence = await enterFenced(workspaces, place, turn.posture())
      const isThere = await fence.inside.find(name).then(
        () => true,
        () => false,
      )
      if (!isThere) continue
      const path = place === folder ? name : join(place, name)
      const outcome = await readFile({ turn, workspaces, fence }, path, {
        limit: longestGuidance,
        metadata: { guidance: true },
      })
      if (outcome.how !== 'done' || outcome.result.encoding !== 'utf-8') continue
      const { content, truncated } = outcome.result
      const rest = truncated ? '\n[There is more of it. Read that too before you change anything.]' : ''
      if (content.trim()) texts.push(`${join(place, name)} says:\n\n${content.trim()}${rest}`)
    }
    return texts.join('\n\n')
  }

  return {
    /** `folder` is a real path. Empty where nothing is written down, or the person doesn't trust it. */
    async takeUp(turn: Turn, folder: string): Promise<string> {
      const conversation = conversations(turn.threadId)
      conversation.knowsIt = await workspaces.isTrusted(folder)
      return conversation.knowsIt ? read(turn, folder) : ''
    },
    /** For a conversation that began before the person trusted its folder. */
    async takeUpLate(turn: Turn, folder: string): Promise<string> {
      const conversation = conversations(turn.threadId)
      if (conversation.knowsIt || !(await workspaces.isTrusted(folder)) || conversation.knowsIt) return ''
      conversation.knowsIt = true
      // It may have been taken up by an Engine before this one.
      return turn.history().some(({ metadata }) => metadata?.guidance) ? '' : read(turn, folder)
    },
  }
}
