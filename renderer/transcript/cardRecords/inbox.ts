/** Everything that waits for the person in one list, what is still open first. */
import { redactSecretsUpper } from '#core/secrets/redact.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { ApprovalView } from '#renderer/foundation/thread/types.ts'
import { approvalSubject } from '#renderer/transcript/approvals/approvalTexts.ts'

export interface AttentionItem {
  /** The kind, a colon, and `rawId`. */
  id: string
  /**
   * The id as the source gave it. It may occur in two kinds, so compare items by `id`.
   */
  rawId: string
  kind: 'approval' | 'question' | 'pr' | 'need'
  title: string
  detail: string | null
  sessionTitle: string | null
  addressed: boolean
  /** What became of an approval, once it is addressed. */
  resolutionText: string | null
  /**
   * Set on approvals alone; the other kinds leave it out.
   */
  canApprove?: boolean
  recommendedOption?: string
  options?: readonly string[]
  url?: string
}

type Text = string | null

export interface InboxQuestion {
  id: string
  title: string
  answered: boolean
  detail?: Text
  recommendedOption?: Text
  options?: readonly string[]
}

export interface InboxSources {
  approvals?: readonly ApprovalView[]
  questions?: readonly InboxQuestion[]
  pullRequests?: readonly { id: string; title: string; url?: Text; sessionTitle?: Text; addressed?: boolean }[]
  needs?: readonly { id: string; label: string; detail?: Text; addressed?: boolean }[]
  /** These three hold ids of items. */
  snoozedIds?: ReadonlySet<string>
  /**
   * Dismissed and snoozed items leave the list, while addressed ones stay in it and move to the
   * end.
   */
  dismissedIds?: ReadonlySet<string>
  addressedIds?: ReadonlySet<string>
}

/** What differs from kind to kind. */
interface Facts {
  title: string
  detail?: Text | undefined
  sessionTitle?: Text | undefined
  /**
   * What the source itself says; an id in `addressedIds` has the same effect.
   */
  isDone: boolean | undefined
  resolution?: Text
}

/**
 * A missing or empty text becomes null, so a reader of the item has one case of "nothing" to
 * handle.
 */
const shown = (text: Text | undefined) => (text ? redactSecretsUpper(text) : null)

/**
 * Each kind is turned into facts of its own, itemOf makes the common part of the item from them,
 * and the joined list is filtered and sorted at the end.
 */
export function buildAttentionInbox(sources: InboxSources): AttentionItem[] {
  const { approvals = [], questions = [], pullRequests = [], needs = [] } = sources
  const { snoozedIds, dismissedIds, addressedIds } = sources

  function itemOf(kind: AttentionItem['kind'], rawId: string, facts: Facts): AttentionItem {
    // With the kind in front, an approval and a question that share a raw id remain two items. The
    // three sets of ids are looked up in this form, so "7" matches nothing where "approval:7"
    // does.
    const id = `${kind}:${rawId}`
    const addressed = Boolean(facts.isDone || addressedIds?.has(id))
    return {
      id,
      rawId,
      kind,
      title: redactSecretsUpper(facts.title),
      detail: shown(facts.detail),
      sessionTitle: shown(facts.sessionTitle),
      addressed,
      resolutionText: addressed ? shown(facts.resolution) : null,
    }
  }

  const ofApprovals = approvals.map((approval) => {
    const { id, heading, status, workspaceName, state, answerable } = approval
    // Nobody should allow what they can't see.
    const detail = approvalSubject(approval) ?? status
    // The status goes along as the resolution, but itemOf shows it just when the approval is
    // addressed.
    const facts = { title: heading, detail, sessionTitle: workspaceName, resolution: status }
    const item = itemOf('approval', id, { ...facts, isDone: state !== 'waiting' })
    // This asks the item and not the state: an approval that is still waiting but stands in
    // `addressedIds` can't be approved from here.
    return { ...item, canApprove: !item.addressed && answerable }
  })

  const ofQuestions = questions.map(({ id, title, answered, detail, recommendedOption, options }) => {
    // The recommended option stands in when detail is null or undefined. An empty detail is kept
    // by `??` and ends up as null.
    const said =
      detail ?? (recommendedOption && translate('question.recommended_option', { option: recommendedOption }))
    const item = itemOf('question', id, { title, detail: said, isDone: answered })
    // Fields without a value are left out altogether, not set to undefined.
    return { ...item, ...(recommendedOption && { recommendedOption }), ...(options && { options }) }
  })

  // One pull request can be reported twice, and the first report is kept. For the links A, B, A
  // the third finds its link at 0 and not at 2, so it is dropped. Without a link the id is
  // compared.
  const places = pullRequests.map(({ url, id }) => url || id)
  const ofPullRequests = pullRequests
    .filter(({ url, id }, at) => places.indexOf(url || id) === at)
    .map(({ id, title, url, sessionTitle, addressed }) => ({
      ...itemOf('pr', id, { title, detail: url, sessionTitle, isDone: addressed }),
      ...(url && { url }),
    }))

  // A need has one label, which serves as its title and as the title of its session.
  const ofNeeds = needs.map(({ id, label, detail, addressed }) =>
    itemOf('need', id, { title: label, sessionTitle: label, detail, isDone: addressed }),
  )

  // The sort is stable, so within the open items, and again within the addressed ones, approvals
  // come first, then questions, pull requests and needs.
  return [...ofApprovals, ...ofQuestions, ...ofPullRequests, ...ofNeeds]
    .filter(({ id }) => !snoozedIds?.has(id) && !dismissedIds?.has(id))
    .sort((a, b) => Number(a.addressed) - Number(b.addressed))
}
