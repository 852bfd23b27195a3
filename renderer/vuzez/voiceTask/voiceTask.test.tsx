/*
 * Runs the card and the call's controls together in a browser against a small made-up Engine. Each
 * test presses buttons as a person would, changes what the Engine answers and then looks at the
 * card, the field or the requests that were sent. Card and controls share nothing but the kept
 * record and the routines version, so the tests also show that one follows what the other has
 * done. The record is emptied before each test, since it outlives the window.
 */
import { beforeEach, expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { writeRecord } from '#renderer/foundation/kept/records.ts'
import { bumpRoutinesVersion } from '#renderer/foundation/schedule/version.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { VoiceTaskCard } from './VoiceTaskCard.tsx'
import { VoiceTaskControls } from './VoiceTaskControls.tsx'

/**
 * The thread is the card's, and `callId` decides whether a seeded task counts as one of this call.
 */
const target = {
  ...{ account: null, incarnation: null, workspace: '/work', composerKey: 'c', callId: 'call' },
  threadId: 'c',
}

/**
 * One object for all renders. After it is handed over, the controls know it again by identity and
 * leave the field empty.
 */
const utterance = { text: 'Find the tide tables' }

/**
 * Has to equal what `markOf` builds for no person and thread "c", or the components wouldn't find
 * the seeded tasks.
 */
const record = 'voice-task:[null,"c"]'
beforeEach(() => writeRecord(record, null))

/** An Engine that has one task at a time. */
function start(status = 'pending') {
  const world = createWorld()
  world.thread('c')
  const sent: RequestEnvelope[] = []
  // `told` replaces the answer to a new trigger while it is set. `message` is the brief of the
  // trigger that the Engine holds, "Rest" at first to match the seeded tasks.
  const engine = {
    ...{ sent, told: null as RequestResult | null, status, message: 'Rest', stopped: false },
    // The new version makes `useVoiceTask` ask again. Setting the status alone would change
    // nothing on the page.
    become(status: string) {
      engine.status = status
      bumpRoutinesVersion()
    },
  }
  // While pending there is no task id, so progress comes from the trigger. With another status it
  // names the task, and the second request is made.
  const trigger = () => ({
    ...{ trigger_id: 'task', fire_at: '', message: engine.message, destination_thread_id: 'c' },
    ...(engine.status === 'pending' ? { status: 'pending' } : { status: 'fired', task_id: 'task' }),
  })
  const task = () => ({
    ...{ id: 'task', status: engine.status, thread_id: 'c', destination_thread_id: 'c', turn_id: 'turn' },
    ...(engine.stopped && { cancel_requested_seq: 1 }),
  })
  world.answer = (line, request) => {
    if (request.method === 'POST') sent.push(request)
    if (line === 'POST /v1/triggers') {
      // Answers before `message` is changed, so a request that fails leaves the Engine with its
      // earlier task.
      if (engine.told) return engine.told
      engine.message = (request.body as { message: string }).message
      return ok(trigger())
    }
    if (line === 'GET /v1/triggers/task') {
      return engine.status === 'forgotten' ? refusal(404, 'trigger_not_found', 'Gone.') : ok(trigger())
    }
    if (line === 'GET /v1/tasks/task') return ok(task())
    if (line === 'POST /v1/threads/c/turns/turn/steer') return ok({ id: 'turn', thread_id: 'c', status: 'in_progress' })
    if (line !== 'POST /v1/tasks/task/cancel') return undefined
    // The status stays as it is and only the cancel request is noted, which is what makes a
    // running task show as stopping.
    engine.stopped = true
    return ok(task())
  }
  const window = showInWindow(
    <>
      <VoiceTaskCard threadId="c" />
      <main>
        <VoiceTaskControls target={target} utterance={utterance} />
      </main>
    </>,
    { world },
  )
  // The card stands outside `main`, so buttons looked up here are those of the controls.
  const call = page.getByRole('main')
  const press = (name: string) => userEvent.click(call.getByRole('button', { name, exact: true }))
  return { engine, call, press, card: page.getByRole('region', { name: 'Tasks' }).first(), ...window }
}

it('makes what was said a task, tells it more while it runs, and stops it', async () => {
  const { engine, call, press, card } = start()
  await press('Run now')
  await expect.element(card).toHaveTextContent('Find the tide tables · Waiting to start')
  const field = call.getByRole('textbox', { name: 'Instructions' })
  // The utterance is handed over and nothing is written, so neither fills the field.
  await expect.element(field).toHaveValue('')

  engine.become('running')
  await expect.element(card).toHaveTextContent('Running')
  await userEvent.fill(field, 'Only those of June')
  await press('Guide now')
  await expect.element(card).toHaveTextContent('Only those of June')
  expect(engine.sent.at(-1)?.body).toEqual({ prompt: 'Only those of June', client: 'desktop' })

  await userEvent.click(card.getByRole('button', { name: 'Stop' }))
  await expect.element(card).toHaveTextContent('Stopping')
  // Now the Engine itself reports the end, and the card goes from stopping to stopped.
  engine.become('canceled')
  await expect.element(card).toHaveTextContent('Stopped')
})

it('asks for the same task again when nobody knows whether it was heard', async () => {
  const { engine, call, press, card } = start()
  // Neither an acceptance nor a clear refusal: the task stays written down without a trigger id,
  // which puts the controls into "retry".
  engine.told = { status: 503, body: null }
  await press('Run now')
  await expect.element(call.getByText('Your message may not have sent')).toBeVisible()
  await expect.element(call.getByRole('textbox')).toHaveAttribute('readonly')
  engine.told = null
  await press('Try again')
  await expect.element(card).toHaveTextContent('Waiting to start')
  const keys = engine.sent.filter(({ path }) => path === '/v1/triggers').map(({ operationKey }) => operationKey)
  // Two requests with one distinct key, by which the Engine can tell that both mean the same task.
  expect([keys.length, new Set(keys).size]).toEqual([2, 1])
})

it('leaves the earlier task where it was when a new one is refused, and says why', async () => {
  // From another call and completed, so the controls offer a new task instead of a correction.
  await writeRecord(record, { key: 'earlier', callId: 'other', brief: 'Rest', fireAt: '', triggerId: 'task' })
  const { engine, press, card, call } = start('completed')
  // The new task has already replaced the earlier one in the record when this refusal comes, so
  // "Rest" has to be put back.
  engine.told = refusal(422, 'routine_refused', 'This session no longer exists.')
  await expect.element(card).toHaveTextContent('Rest · Done')
  await press('Run now')
  await expect.element(call.getByText('This session no longer exists.')).toBeVisible()
  await expect.element(card).toHaveTextContent('Rest · Done')
})

it('takes another task when the Engine has forgotten the one before', async () => {
  // This one is of the same call, so the controls stay with "correct" after its end. Being
  // forgotten is what brings "Run now" back.
  await writeRecord(record, { key: 'earlier', callId: 'call', brief: 'Rest', fireAt: '', triggerId: 'task' })
  const { engine, press, card } = start('completed')
  await expect.element(card).toHaveTextContent('Rest · Done')
  engine.become('forgotten')
  await expect.element(card).not.toBeInTheDocument()
  // Set without `become`, so that nobody asks again yet. The old trigger would be found once more,
  // and "Rest" would return as waiting.
  engine.status = 'pending'
  await press('Run now')
  await expect.element(card).toHaveTextContent('Find the tide tables · Waiting to start')
})
