/*
 * Turns the review state of a plugin into a status line, or into nothing when no action is called
 * for. The state comes from pluginReviewState, and NeedsYou builds the two-part wording that three
 * of the cases share.
 */
import type { ReactNode } from 'react'
import type { PluginRecord } from '#core/engine/plugins.ts'
import { pluginReviewState } from '#renderer/apps/records/plugins.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import type { TextKey } from '#renderer/locales/en/index.ts'

/**
 * Takes text keys and not finished words, so both halves are translated at render time and then
 * joined by the "state.with" pattern.
 */
const NeedsYou = ({ state, what }: { state: TextKey; what: TextKey }) => (
  <StatusLine state="needs-you" word={translate('state.with', { state: translate(state), what: translate(what) })} />
)

/** What stands between the person and a plugin that works. Nothing for one that they have reviewed. */
export function PluginReviewStateWord({ plugin }: { plugin: PluginRecord }): ReactNode {
  switch (pluginReviewState(plugin)) {
    case 'needs_review':
      return <NeedsYou state="state.needs_you" what="plugins.review_it" />
    case 'changed':
      return <NeedsYou state="state.needs_you" what="plugins.review_again" />
    // Asks for the same step as "changed" but under a different state word.
    case 'unstaged':
      return <NeedsYou state="state.needs_attention" what="plugins.review_again" />
    case 'not_supported':
      return <StatusLine state="blocked" word={translate('plugins.not_supported')} />
    // Any state not named above shows nothing, so a state added later stays silent until it gets a
    // case.
    default:
      return null
  }
}
