/** For tests: a conversation that works in a folder, and what pages ask about its changes. */
import { createHash } from 'node:crypto'
import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { systemClock as clock } from '#core/clock.ts'
import type { Answer } from '#engine/http/route.ts'
import { openStore } from '#engine/store/store.ts'
import { beginTurn } from '#engine/threads/begin.ts'
import { endTurn } from '#engine/threads/endings.ts'
import { turnFor } from '#engine/threads/providerTurn.ts'
import { saveThread } from '#engine/threads/threads.ts'
import { createWork, TurnOver } from '#engine/threads/work.ts'
import { changeFile } from '#engine/tools/deeds/change.ts'
import { beginCommand } from '#engine/tools/deeds/command.ts'
import { enterFenced } from '#engine/tools/fence/fence.ts'
import { createFixture } from '#engine/workspace/fixture.ts'
import { createKeeper } from './keeper.ts'

export type Stage = Awaited<ReturnType<typeof createTestStage>>

/**
 * Store, keeper and routes are shared by all conversations begun here. The first, `thr_1`, is
 * spread into the result, so a test calls `run`, `edit` or `ask` on the stage itself.
 */
export async function createTestStage() {
  const fixture = createFixture()
  const { folder, workspaces } = fixture
  const place = join(fixture.home, 'store')
  mkdirSync(place)
  const store = await openStore({ folder: place, clock })
  const keeper = createKeeper({ store, clock, workspaces, log: (line) => console.error(line) })
  const routes = keeper.routes({ folder, threadFolder: () => folder })
  await workspaces.trust.set(folder, true)

  async function begin(thread: string) {
    const at = new Date().toISOString()
    store.enter()
    // The conversation and its running turn are saved in one write, and the turn is begun under
    // the id that was signed just before.
    const turn = await store.write((sql) => {
      saveThread(sql, {
        ...{ id: thread, workspace: folder, permission_posture: 'full_access', archived: false, unread: false },
        ...{ pending_attention_count: 0, dirty: false, created_at: at, updated_at: at },
      })
      store.alive.sign(sql, at)
      return beginTurn(sql, thread, store.alive.id, { prompt: 'Go', images: [] }, at)!.id
    })
    // `watched` ties the work to the keeper whose routes are asked later, so what a command
    // changes can be found there.
    const work = createWork({
      store,
      clock,
      threadId: thread,
      turnId: turn,
      watched: { folder, changes: keeper.changes },
    })
    const start = {
      threadId: thread,
      turnId: turn,
      workspace: folder,
      prompt: 'Go',
      images: [],
      model: null,
      effort: null,
    }
    const whole = turnFor(work, start)
    // Ids of the calls in the order they were noted. `run` and `edit` take the last one as their
    // own, so they have to be awaited one after the other.
    const calls: string[] = []
    const placeOf = async () => {
      const noting = {
        tool: async (call: Parameters<typeof whole.tool>[0]) => {
          const row = await whole.tool(call)
          calls.push(row.id)
          return row
        },
      }
      // Only `tool` is replaced, to note the id of each call. Everything else is found on `whole`
      // through the prototype, and `whole` stays as it is.
      return {
        turn: Object.assign(Object.create(whole), noting) as typeof whole,
        workspaces,
        fence: await enterFenced(workspaces, folder, 'auto_review'),
      }
    }

    async function ask(name: string, body?: unknown) {
      const [method, address = ''] = name.split(' ')
      // The address is relative to the conversation and may carry a query: `GET
      // /patch-undo?turn_id=x` asks `/v1/threads/thr_1/patch-undo`. The host is there only because
      // `URL` needs one.
      const { pathname, searchParams: query } = new URL(`/v1/threads/${thread}${address}`, 'http://engine')
      for (const route of routes) {
        const names = [...route.path.matchAll(/\{(\w+)\}/g)].map(([, one]) => one!)
        // Each `{name}` becomes a group that matches one part of the path. Groups and names come
        // in the same order, so name 0 belongs to group 1.
        const found = new RegExp(`^${route.path.replace(/\{\w+\}/g, '([^/]+)')}$`).exec(pathname)
        if (!found || route.method !== method) continue
        const params = Object.fromEntries(names.map((one, at) => [one, found[at + 1]!]))
        // The route is called directly, without a server: `body` is handed over as it is, there
        // are no headers, and the signal is never aborted.
        const request = { params, query, body, headers: {}, signal: new AbortController().signal }
        return (await route.handle(request)) as Answer & { body: Record<string, unknown> }
      }
      throw new Error(`Nobody answers ${name}.`)
    }

    async function changesOf(call: string) {
      // Asks every 20 ms while the answer is pending. After about four seconds it returns the
      // pending answer, so a test fails on the state instead of hanging.
      for (let tries = 0; ; tries++) {
        const { body } = await ask(`GET /turns/${turn}/calls/${call}/changes`)
        if (body.state !== 'pending' || tries > 200) return body as { state: string; files: unknown[] }
        await new Promise((done) => setTimeout(done, 20))
      }
    }

    return {
      ...{ thread, turn, ask, changesOf, calls, placeOf },
      async run(line: string) {
        const begun = await beginCommand(await placeOf(), line, { clock })
        const call = calls.at(-1)!
        if (begun.how !== 'done') throw new Error(`${line}: ${JSON.stringify(begun)}`)
        // A command that fails may have changed files all the same, so its error is swallowed and
        // the changes are asked for anyway.
        await begun.result.ended.catch(() => {})
        return { call, changes: await changesOf(call) }
      },
      async edit(path: string, content: string) {
        const done = await changeFile(await placeOf(), { tool: 'write_file', path, make: () => content })
        if (done.how !== 'done') throw new Error(`${path}: ${JSON.stringify(done)}`)
        // Read only after `changeFile` is done, since its id is noted while that runs.
        const call = calls.at(-1)!
        return { call, changes: await changesOf(call) }
      },
      /** As the person does. */
      stop: () => work.end(new TurnOver('stopped')),
      // Writes the ending straight to the store and doesn't go through `work`, unlike `stop`.
      endTurn: () =>
        store.write((sql) => endTurn(sql, thread, turn, { status: 'completed', at: new Date().toISOString() })),
    }
  }

  return {
    ...fixture,
    store,
    keeper,
    // The bare hash of what lies there now. A revert expects it with `sha256:` in front.
    sha: (path: string) =>
      createHash('sha256')
        .update(readFileSync(join(folder, path)))
        .digest('hex'),
    ...(await begin('thr_1')),
    // Works in the same folder with the same store, for tests in which two conversations meet.
    another: () => begin('thr_2'),
    // The store lies in the fixture's home, so it is stopped before that is removed.
    remove() {
      store.stop()
      fixture.remove()
    },
  }
}
