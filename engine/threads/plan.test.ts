/*
 * Checks how `readPlan` takes a plan out of a reply, and how plans and approvals are listed over
 * HTTP. The first block calls the reader directly. The other two tests share one engine, steer it
 * with prompts such as `quote ...` and `approve run ...`, and then compare what its routes answer.
 */
import { describe, expect, it } from 'vitest'
import type { ListedApproval } from '#core/engine/asks.ts'
import type { Plan } from '#core/engine/plan.ts'
import { isEnd } from '#engine/testing/client.ts'
import { engineForFile } from '#engine/testing/engineForFile.ts'
import { readPlan } from './plan.ts'

const engine = await engineForFile()

interface Plans {
  current: Plan
  itemId: string
  revisions: { itemId: string; superseded: boolean; plan: Plan }[]
}

describe('a plan is read from a reply', () => {
  // Each row gives a reply and its plan in short form. In the second row the numbered list wins
  // with two steps over three dots, and its step 2 goes on after the code block, whose own "1."
  // doesn't count. In the fourth both lists have dots, so the longer one wins.
  it.each([
    [
      '# Log in\nSome words.\n1. **Add** the `form`\n   - a detail\n2. See [the tests](x)\n\n## Then\n- run it',
      'Log in: Add the form, See the tests',
    ],
    [
      '1. One\n\n```sh\n1. no step\n```\n\n2. Two with snake_case_name\n\nLater\n- a\n- b\n- c',
      'null: One, Two with snake_case_name',
    ],
    ['## *Short* ##\n- [x] done\n* [ ] open', 'Short: done!, open'],
    ['Options:\n- a\n- b\n\nSteps:\n- c\n- d\n- e', 'null: c, d, e'],
    ['# Only a heading\nand words', null],
    ['Which one do you mean?', null],
  ])('%j', (text, expected) => {
    const plan = readPlan(text)
    const steps = plan?.steps?.map(({ step, status }) => (status === 'completed' ? `${step}!` : step)).join(', ')
    // No plan stays null, while a plan without a heading prints its missing title as the word
    // "null".
    expect(plan && `${plan.title}: ${steps}`).toBe(expected)
  })
})

it('keeps the plans of a conversation, the newest first, whatever is said later', async () => {
  const thread = await engine.createThread({ mode: 'plan' })
  const plan = () => engine.ask<Plans>('GET', `/v1/threads/${thread}/plan`)
  const say = (text: string) => engine.run(thread, `quote ${JSON.stringify(text)}`)
  await say('Which one?')
  // A question in plan mode holds no list, so there is no plan to find yet.
  expect((await plan()).status).toBe(404)
  await say('# First\n1. a')
  await say('# Second\n1. b')
  await say('Anything else?')
  await engine.ask('PATCH', `/v1/threads/${thread}`, { mode: 'agent' })
  // This reply could be read as a plan, but its turn no longer runs in plan mode, so "Second"
  // stays the current one.
  await say('# No plan\n1. c')
  const { body } = await plan()
  expect([body.current.title, body.itemId]).toEqual(['Second', body.revisions[0]?.itemId])
  expect(body.revisions.map((one) => [one.plan.title, one.superseded])).toEqual([
    ['Second', false],
    ['First', true],
  ])
})

it('lists what the agent has asked for in all conversations, with what became of it', async () => {
  const threads = await Promise.all([engine.createThread(), engine.createThread()])
  const ask = async (thread: string, decision?: string) => {
    const asked = (await engine.run(thread, 'approve run ls -l', 'approval.required')).at(-1)!
    if (!decision) return
    // A stop ends the turn without answering the approval, hence "cancelled" with nobody as its
    // decider.
    if (decision === 'stop') await engine.ask('POST', `/v1/threads/${thread}/turns/${asked.turn_id}/interrupt`)
    else await engine.ask('POST', `/v1/approvals/${asked.payload.approval_id}`, { decision })
    // The end is awaited so that the next prompt doesn't meet a turn that still runs.
    await engine.eventsUntil(thread, isEnd, asked.seq)
  }
  for (const decision of ['allow', 'deny', 'stop']) await ask(threads[0]!, decision)
  await ask(threads[1]!)
  const list = (await engine.ask<ListedApproval[]>('GET', '/v1/approvals?limit=4')).body
  expect(list.map((one) => [one.outcome, one.decided_by, one.thread_id])).toEqual([
    ['pending', null, threads[1]],
    ['cancelled', null, threads[0]],
    ['denied', 'user', threads[0]],
    ['allowed_once', 'user', threads[0]],
  ])
  expect(list[3]).toMatchObject({ tool_name: 'exec_shell', target: 'ls -l', decided_at: expect.any(String) })
})
