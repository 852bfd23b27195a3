import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { systemClock } from '#core/clock.ts'
import type { Turn } from '#engine/agent/provider.ts'
import { createTestStage, type Stage } from '#engine/changes/stage.ts'
import { createPrograms } from './programs.ts'

const standIn = fileURLToPath(new URL('../../../tests/agentProgram/standIn.mjs', import.meta.url))

let at: Stage
beforeEach(async () => {
  at = await createTestStage()
  at.write('a.txt', 'one\n')
  at.write('b.txt', 'b\n')
  at.write('mine.txt', 'old\n')
})
afterEach(() => at.remove())

async function work(prompt: string) {
  const agents = new Map([['mine', { command: [process.execPath, standIn] as [string, ...string[]] }]])
  const file = { read: () => ({ provider: null, model: null, providers: new Map(), voice: {}, agents }) }
  const program = { kind: 'acp', agent_id: 'mine', agent_name: 'Mine', transport: 'acp' } as const
  const { turn } = await at.placeOf()
  const asked = { prompt: { value: prompt }, provider: { value: { kind: null, routeId: null, program } } }
  await createPrograms({ workspaces: at.workspaces, clock: systemClock, file }).run(Object.create(turn, asked) as Turn)
}

const changesOf = async (call: string) => {
  const { state, files } = await at.changesOf(call)
  return state === 'captured' ? (files as { path: string }[]).map(({ path }) => path).sort() : state
}

it('knows what calls have changed that asked nobody, and takes it back', async () => {
  const go = (name: string) => join(at.home, name)
  const working = work(
    [
      'write a.txt two, new.txt x',
      `until ${go('1')}`,
      'just rm b.txt; echo y >> new.txt',
      `until ${go('2')}`,
      'run echo three >> a.txt',
      'write a.txt four',
    ].join('\n'),
  )
  const isKnown = async (calls: number) => {
    await vi.waitFor(() => expect(at.calls).toHaveLength(calls))
    return Promise.all(at.calls.map(changesOf))
  }
  expect((await isKnown(2)).flat().sort()).toEqual(['a.txt', 'new.txt'])
  // While the program thinks, the person goes on with a file of their own.
  at.write('mine.txt', 'new\n')
  await new Promise((done) => setTimeout(done, 2200))
  writeFileSync(go('1'), '')
  expect((await isKnown(3))[2]).toEqual(['b.txt', 'new.txt'])
  writeFileSync(go('2'), '')
  await working
  expect(new Set((await isKnown(5)).slice(3).flat())).toEqual(new Set(['a.txt']))

  at.stop()
  await at.endTurn()
  const { body: preview } = await at.ask(`GET /patch-undo?turn_id=${at.turn}`)
  expect(preview).toMatchObject({ paths: ['a.txt', 'new.txt', 'b.txt'], summary: null })
  const wanted = { turn_id: at.turn, expected_turn_ids: [at.turn], expected_paths: preview.paths }
  expect((await at.ask('POST /patch-undo', wanted)).status).toBe(200)
  const now = ['a.txt', 'b.txt', 'mine.txt'].map((name) => readFileSync(join(at.folder, name), 'utf8'))
  expect(now).toEqual(['one\n', 'b\n', 'new\n'])
  expect(existsSync(join(at.folder, 'new.txt'))).toBe(false)
})

it('knows what a call has changed that was stopped', async () => {
  const working = work('just echo x > half.txt; sleep 60').catch(() => {})
  await vi.waitFor(() => expect(at.calls).toHaveLength(1))
  at.stop()
  await working
  expect(await changesOf(at.calls[0]!)).toEqual(['half.txt'])
})
