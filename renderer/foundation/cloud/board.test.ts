/*
 * Checks how an environment's row follows from its computers, its machines and its own lifecycle.
 * Each case gives these three as raw fields, which pass through the real readers before
 * environmentRowState sees them. The cases also settle who is believed when the sources disagree.
 */
import { expect, test } from 'vitest'
import { environmentRowState } from './board.ts'
import { readCloudEnvironment, readEnvironmentsView } from './environmentRecords.ts'
import { readCloudComputer, readComputerUsage, withUsage } from './records.ts'

type Fields = Record<string, unknown>

const environment = (more: Fields) =>
  readCloudEnvironment({ id: 'e', kind: 'environment', label: 'Boat', revision: 1, ...more })!

/**
 * Suspended unless the case says otherwise. The environment 'e' is what ties it to the one under
 * test, and usage is read apart and joined on afterwards.
 */
function computer({ id = 'c1', usage = {}, ...more }: Fields) {
  const listed = readCloudComputer({ id, name: 'c', status: 'suspended', environment: { id: 'e' }, ...more })!
  return withUsage(listed, readComputerUsage(usage, listed.id))
}

test('an environment stands as its computers do', () => {
  const failed = { lastFailure: { code: 'computer_vm_failed' } }
  const lost = { savedWork: { lost: { code: 'gone' } } }
  // Used twice: with c1 running this old failure must vanish, and with no computer known it must
  // show.
  const before = { state: 'failed', computerId: 'c1', failure: { code: 'x', retryable: true } }
  for (const [name, [computers, vms, lifecycle], expected] of [
    ['nothing is known', [[], [], null], { state: 'cold', running: [], trouble: null }],
    ['its machine tells', [[], [], { state: 'running' }], { state: 'hot' }],
    ['one runs', [[{ status: 'running' }], [], before], { state: 'hot', running: ['c1'], trouble: null }],
    ['one starts', [[{ status: 'creating' }], [], null], { state: 'warming', running: ['c1'] }],
    ['one failed', [[{ usage: failed }], [], null], { state: 'failed', trouble: { kind: 'failed' } }],
    ['work is lost', [[{ usage: lost }], [], null], { state: 'cold', trouble: { kind: 'work_lost' } }],
    ['the last start failed', [[], [], before], { state: 'failed', computerIds: ['c1'] }],
    [
      'a machine tells more exactly than its computer',
      [[{ status: 'running' }], [{ computerId: 'c1', environmentId: 'e', state: 'saved' }], null],
      { state: 'cold', running: [] },
    ],
    [
      'the newest one tells what happened',
      [[{ updatedAt: '2026-01-01' }, { id: 'c2', updatedAt: '2026-01-02', usage: failed }], [], null],
      { computerIds: ['c2', 'c1'], trouble: { kind: 'failed' } },
    ],
  ] as [string, [Fields[], Fields[], Fields | null], object][]) {
    const { vms: own } = readEnvironmentsView({ vms, environments: [] })!
    const row = environmentRowState(environment({ lifecycle }), computers.map(computer), false, own)
    // Compares just the fields a case names, but lists in full, so an extra or misplaced id fails.
    expect(row, name).toMatchObject(expected)
  }
})
