/**
 * What conversations have made for people to read, kept here: it can be looked at while their computers are off, and after
 * these are erased.
 */
import { createHash } from 'node:crypto'
import { basename } from 'node:path'
import type { MadeFile } from '#core/engine/artifacts.ts'
import { ask, isDone } from '#platform/computers/ask.ts'
import type { Talk } from '#platform/computers/talk.ts'
import { notFound, ok, type Route } from '#platform/http/route.ts'
import type { Store } from '#platform/store/store.ts'

export interface KeptNeeds {
  store: Store
  talk: Pick<Talk, 'onTurnEnded' | 'wayTo'>
  log(line: string): void
}

interface Kept {
  id: string
  conversation: string
  path: string
  size: number
  changed_at: string
  computer: string
  title: string
}

/**
 * The most bytes that a kept file may have. It goes to the computer as the limit of a read, and
 * the decoded bytes are measured against it again: 65,536 are kept, 65,537 are not.
 */
const largest = 65_536
/**
 * Limits what is asked of a computer after one turn, and is both the default and the maximum for
 * the recent list.
 */
const mostOfOne = 50
/**
 * These names fit the aliases in `owned`: `a` is the artifact, while computer and title come from
 * its conversation. An empty title turns into null, and the preview stands in for it.
 */
const columns = `a.id, a.conversation, a.path, a.size, a.changed_at, computer, coalesce(nullif(title, ''), preview) as title`

export function createKeptArtifacts({ store, talk, log }: KeptNeeds): Route[] {
  /** Each place has one, whatever stands there. */
  const idOf = (conversation: string, path: string) =>
    `artifact_${createHash('sha256').update(`${conversation} ${path}`).digest('hex').slice(0, 24)}`

  // Asks the computer for its list, then reads one after another the files whose time is new. A
  // failed list ends the round, and a failed read skips that file; as nothing was stored for it,
  // the next turn tries again.
  async function keep(conversation: string) {
    const { machine, thread } = talk.wayTo(conversation) ?? {}
    if (!machine || !thread) return
    const listed = await ask(machine, 'GET', `/v1/artifacts?limit=${mostOfOne}`)
    if (!isDone(listed)) return
    for (const { folder, path, changed_at: at } of listed.body.artifacts as MadeFile[]) {
      const id = idOf(conversation, path)
      // The id stands for conversation and path, so a row with the same time means that this very
      // state is here already and needn't be read again.
      if (store.get('select 1 as some from kept_artifacts where id = ? and changed_at = ?', id, at)) continue
      const query = new URLSearchParams({ path, made_in: folder, thread_id: thread, limit: String(largest) })
      const file = await ask(machine, 'GET', `/v1/workspace/files/read?${query}`)
      if (!isDone(file) || file.body.truncated) continue
      const { content, encoding } = file.body as { content: string; encoding?: string }
      // Decoded first because the limit and `size` count bytes, not characters: "é" is one
      // character but two bytes.
      const bytes = Buffer.from(content, encoding === 'base64' ? 'base64' : 'utf8')
      if (bytes.length > largest) continue
      // The check and the insert run without an await between them. Put the check before the
      // reads, and a conversation removed during one would get a row again.
      store.write(() => {
        // It may have been deleted meanwhile.
        if (!store.get('select 1 as some from conversations where id = ?', conversation)) return
        store.run(
          `insert or replace into kept_artifacts (id, conversation, path, size, changed_at, content)
           values (?, ?, ?, ?, ?, ?)`,
          ...[id, conversation, path, bytes.length, at, bytes.toString('base64')],
        )
      })
    }
  }
  // Nobody awaits `keep`, so its failures must be caught here; otherwise they would be unhandled
  // rejections.
  talk.onTurnEnded(
    (id) => void keep(id).catch((error) => log(`${id}: ${error instanceof Error ? error.message : error}`)),
  )

  // `workspaceId` is the conversation's computer, the value that a download must send back in its
  // header.
  const shown = ({ id, conversation, path, size, changed_at: createdAt, computer, title }: Kept) => ({
    ...{ id, runId: conversation, name: basename(path), status: 'available', size, createdAt, runTitle: title },
    source: { kind: 'file', path },
    executionBinding: { workspaceId: computer, capabilityVersion: 'v1', executionAuthority: 'platform' },
  })
  // Both routes read through this join, which limits them to conversations that the person owns.
  // Its placeholder stands before those of a `where` or `limit`, so the person's id has to be
  // bound first.
  const owned = `from kept_artifacts a join conversations c on c.id = a.conversation
    join members m on m.conversation = a.conversation and person = ? and role = 'owner'`

  return [
    {
      method: 'GET',
      path: '/api/artifacts/recent',
      handle({ person, query }) {
        // A missing limit, 0 or "abc" gives 50; 7.9 gives 7, -3 gives 1 and 200 gives 50.
        const most = Math.min(Math.max(Math.floor(Number(query.get('limit')) || mostOfOne), 1), mostOfOne)
        const recent = `select ${columns} ${owned} order by a.changed_at desc limit ?`
        return ok({ artifacts: store.all<Kept>(recent, person.id, most).map(shown) })
      },
    },
    {
      method: 'GET',
      path: '/api/runs/{id}/artifacts/{artifact}/download',
      handle({ person, params, headers }) {
        const found = store.get<Kept & { content: string }>(
          `select ${columns}, a.content ${owned} where a.id = ? and a.conversation = ?`,
          ...[person.id, params.artifact ?? '', params.id ?? ''],
        )
        // It is given out only to whoever knows where it was made.
        if (!found || headers['x-vlc-workspace-id'] !== found.computer) return notFound
        // The content is stored as base64 already and goes out unchanged.
        return ok({ artifact: shown(found), contentBase64: found.content })
      },
    },
  ]
}
