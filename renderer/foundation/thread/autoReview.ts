/** Calls that the automatic reviewer stopped, and letting them through. */
import type { AutoReviewBlock, AutoReviewGrant } from '#core/engine/autoReview.ts'
import type { GateDecision, Payload } from '#renderer/foundation/wire/events.ts'
import { normalizePosture } from './state.ts'
import type { ThreadAction, ThreadState } from './types.ts'

type Blocks = readonly AutoReviewBlock[]
type Grant = AutoReviewGrant | undefined

/**
 * A null target names no block, so a caller that holds only a grant can pass null. The one string
 * is compared with both names, and the caller needn't say which kind it has.
 */
const isTarget = ({ receipt_id, call_digest }: AutoReviewBlock, target: string | null) =>
  target !== null && (receipt_id === target || call_digest === target)

/**
 * Each name in the grant must be non-empty before it counts; otherwise a grant without a digest
 * would match a block without one.
 */
const isGranted = ({ receipt_id, call_digest }: AutoReviewBlock, grant: Grant) =>
  Boolean(
    (grant?.receipt_id && grant.receipt_id === receipt_id) || (grant?.call_digest && grant.call_digest === call_digest),
  )

/** Those that the target names, by receipt or digest, or the grant. */
export function markBlocksApproved(blocks: Blocks, target: string | null, grant?: AutoReviewGrant): Blocks {
  // Approved blocks are left out, so approving twice gives back the same array, which settle
  // compares by identity.
  const is = (block: AutoReviewBlock) => !block.approved && (isTarget(block, target) || isGranted(block, grant))
  return blocks.some(is) ? blocks.map((block) => (is(block) ? { ...block, approved: true } : block)) : blocks
}

/** A block can have been marked by either of its names. */
export function clearApprovingMarks(
  marks: ReadonlySet<string>,
  target: string | null,
  blocks: Blocks,
  grant?: AutoReviewGrant,
): ReadonlySet<string> {
  if (!marks.size) return marks
  // Target and grant names count even when no block has them. Null and undefined may get in, but
  // no mark equals them.
  const done = new Set([target, grant?.receipt_id, grant?.call_digest])
  for (const block of blocks) {
    // With the mark d1, the target r1 and a block r1/d1, both names go into the set and the mark
    // d1 is cleared. `approved` isn't looked at, because settle may pass blocks that have just
    // been approved.
    if (isTarget(block, target) || isGranted(block, grant)) done.add(block.receipt_id).add(block.call_digest)
  }
  const rest = [...marks].filter((mark) => !done.has(mark))
  return rest.length < marks.size ? new Set(rest) : marks
}

function settle(state: ThreadState, blocks: Blocks, target: string | null, grant?: AutoReviewGrant): ThreadState {
  const marks = clearApprovingMarks(state.autoReviewApproving, target, blocks, grant)
  if (blocks === state.autoReviewBlocks && marks === state.autoReviewApproving) return state
  return { ...state, autoReviewBlocks: blocks, autoReviewApproving: marks }
}

export function approveDone(
  state: ThreadState,
  { target, grant, alreadyApproved }: Extract<ThreadAction, { type: 'auto_review.approve_done' }>,
): ThreadState {
  const { autoReviewBlocks: blocks } = state
  // Without a grant or an earlier approval the blocks stay as they are, and settle only takes the
  // mark away.
  return settle(state, grant || alreadyApproved ? markBlocksApproved(blocks, target, grant) : blocks, target, grant)
}

export const retryApproved = (state: ThreadState, { grant }: Payload<'auto_review.retry_approved'>) =>
  settle(state, markBlocksApproved(state.autoReviewBlocks, null, grant), null, grant)

/** The reviewer has handed over to the person. */
export function reviewPaused(
  state: ThreadState,
  { reason, permission_posture, approval_mode }: Payload<'auto_review.paused'>,
): ThreadState {
  // `||` also passes over an empty posture. Where normalizePosture gives nothing the posture
  // becomes 'ask', so autoApprove is then false.
  const posture = normalizePosture(permission_posture || approval_mode) ?? 'ask'
  return {
    ...state,
    permissionPosture: posture,
    autoApprove: posture === 'full_access',
    autoReviewPaused: { reason, posture },
  }
}

export function gateDecided(state: ThreadState, decision: GateDecision): ThreadState {
  const stopped = decision.decision === 'denied' || decision.decision === 'unavailable'
  if (!stopped || !(decision.gate === '' || decision.gate.startsWith('auto_review'))) return state
  const autoReviewBlocks = upsertAutoReviewBlock(state.autoReviewBlocks, decision)
  return autoReviewBlocks === state.autoReviewBlocks ? state : { ...state, autoReviewBlocks }
}

function upsertAutoReviewBlock(blocks: Blocks, decision: GateDecision): Blocks {
  const { receipt_id, call_digest, tool_id } = decision
  const key = receipt_id || call_digest || tool_id
  if (!key) return blocks
  // Each name is tested for being non-empty first, or two decisions without a tool id could meet
  // in the same block. The first block that shares a name wins.
  const place = blocks.findIndex(
    (block) =>
      (receipt_id && block.receipt_id === receipt_id) ||
      (tool_id && block.tool_id === tool_id) ||
      (call_digest && block.call_digest === call_digest),
  )
  // findIndex gives -1 for no match, and blocks[-1] is undefined.
  const known = blocks[place]
  const flag = (name: 'approved' | 'approvable') => {
    // A sent false must win over a known true, which `||` would lose.
    const sent = decision[name]
    return typeof sent === 'boolean' ? sent : (known?.[name] ?? false)
  }
  // With `||` an empty string keeps what is known; with `??` an empty action_summary replaces it.
  const block: AutoReviewBlock = {
    receipt_id: receipt_id || known?.receipt_id || key,
    call_digest: call_digest || known?.call_digest || tool_id,
    tool_id: tool_id || known?.tool_id || '',
    tool_name: decision.tool_name || known?.tool_name || '',
    gate: decision.gate || known?.gate || 'auto_review',
    verdict: decision.decision,
    action_summary: decision.action_summary ?? known?.action_summary ?? '',
    reason: decision.reason || known?.reason || '',
    rule: decision.rule ?? known?.rule ?? null,
    risk: decision.risk ?? known?.risk ?? null,
    reviewer_model: decision.reviewer_model ?? known?.reviewer_model ?? null,
    approved: flag('approved'),
    approvable: flag('approvable'),
  }
  return known ? blocks.with(place, block) : [...blocks, block]
}
