/** What the list of offers and the page about one of them have in common. */
import type { ReactNode } from 'react'
import type { PluginRecord } from '#core/engine/plugins.ts'
import { openSettings } from '#renderer/foundation/routes/navigation.ts'
import { readableId } from '#renderer/foundation/texts/names.ts'
import { featureGlyph } from '#renderer/customize/shared/featureGlyph.ts'
import { PluginMark } from '#renderer/customize/shared/PluginMark.tsx'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { GlyphMark } from '#renderer/kit/marks/BrandMark.tsx'
import styles from './browse.module.css'
import type { MarketplaceCandidate } from './candidates.ts'
import { installedOf, nextStep } from './installed.ts'
import type { CandidateActions } from './useCandidateActions.ts'
import { versionLabel } from '#core/versionOrder.ts'

/** What the page knows and can do about all offers. */
export interface Shelf {
  /**
   * May be null; it is passed on as it is to installedOf and nextStep, which have to cope with
   * that.
   */
  plugins: readonly PluginRecord[] | null
  builtinPluginIds: readonly string[]
  /**
   * Made once by MarketplaceBrowse and shared by all rows and the page, which is how one running
   * installation can block the buttons of the others.
   */
  actions: CandidateActions
  onOpenInstalled(plugin: string): void
  onReviewInstalled(plugin: string): void
}

/**
 * A display name of nothing but spaces counts as missing: it is trimmed to an empty text, and ||
 * then falls back to the readable form of the name, where ?? would have kept the blank.
 */
export const candidateName = ({ candidate }: MarketplaceCandidate): string =>
  candidate.display_name?.trim() || readableId(candidate.name)

export function makerLine({ candidate }: MarketplaceCandidate): string {
  const { author, version } = candidate
  // Missing parts are filtered out before joining, so an offer with just a version gets no stray
  // dot in front of it. With neither part the line is an empty text.
  return [author, version && versionLabel(version)].filter(Boolean).join(' · ')
}

interface CandidateProps {
  entry: MarketplaceCandidate
  shelf: Shelf
}

/**
 * The plugin's own mark is shown for an installed plugin whose trust status is "trusted". Anything
 * else gets a general glyph picked by its names, whatever the catalog claims about it.
 */
export function CandidateMark({ entry, shelf, size }: CandidateProps & { size: number }): ReactNode {
  const { name, display_name } = entry.candidate
  const installed = installedOf(entry, shelf.plugins)
  if (installed?.trust_status === 'trusted') return <PluginMark plugin={installed} size={size} />
  const Glyph = featureGlyph(name, display_name)
  // The glyph grows with the mark in two steps: the page's 48 px mark holds one of 20 px, the
  // list's 32 px mark one of 16 px.
  return <GlyphMark icon={<Glyph size={size >= 40 ? 20 : 16} />} size={size} />
}

/**
 * nextStep decides what can be done with the offer, and the switch just draws it. Whoever adds a
 * kind of step there needs a case here too, since there is no default.
 */
export function CandidateAction({ entry, shelf }: CandidateProps): ReactNode {
  const { busy, install, update } = shelf.actions
  const step = nextStep(entry, shelf.plugins, shelf.builtinPluginIds)
  const name = candidateName(entry)
  // busy holds the key of the offer being worked on, or null. Its own button shows the loading
  // state, while the install and update buttons of every offer are disabled until it is done.
  // Staying focusable keeps the keyboard focus on the button that was just pressed.
  const working = { loading: busy === entry.key, disabled: busy !== null, focusableWhenDisabled: true }
  // Many rows carry the same visible label, so the accessible name adds the offer's, as in
  // "Install: Notepad".
  const named = (label: string) => ({ 'aria-label': `${label}: ${name}`, children: label })
  switch (step.kind) {
    case 'built_in':
      return <span className={styles.said}>{translate('plugins.built_in')}</span>
    // Built in as well, but with something to manage, so a way to the settings stands beside the
    // remark.
    case 'in_settings':
      return (
        <>
          <span className={styles.said}>{translate('plugins.built_in')}</span>
          <Button {...named(translate('computer_use.manage_settings'))} onClick={() => openSettings('computer')} />
        </>
      )
    case 'unsupported':
      return <span className={styles.said}>{translate('plugins.not_supported')}</span>
    case 'install':
      return <Button {...working} {...named(translate('plugins.install'))} onClick={() => install(entry)} />
    case 'update':
      return <Button {...working} {...named(translate('plugins.update'))} onClick={() => update(entry, step.plugin)} />
    // Review and open don't take the working props: they lead to a plugin that is already there
    // and stay usable during an installation.
    case 'review':
      return (
        <Button
          {...named(translate('plugins.browse.review_enable'))}
          onClick={() => shelf.onReviewInstalled(step.plugin)}
        />
      )
    case 'open':
      return (
        <Button
          variant="ghost"
          {...named(translate('plugins.open_installed'))}
          onClick={() => shelf.onOpenInstalled(step.plugin)}
        />
      )
  }
}
