/** Features of the program that stand among the plugins. */
import type { ReactNode } from 'react'
import type { PluginCatalogEntry } from '#core/engine/plugins.ts'
import { featureGlyph } from '#renderer/customize/shared/featureGlyph.ts'
import { ListSection } from '#renderer/customize/shared/ListSection.tsx'
import { ThingRow } from '#renderer/customize/shared/ThingRow.tsx'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Switch } from '#renderer/kit/choice/Switch.tsx'
import { ChevronRightIcon } from '#renderer/kit/icons/icons.ts'
import { GlyphMark } from '#renderer/kit/marks/BrandMark.tsx'
import { MeasuredList } from '#renderer/shell/pieces/MeasuredList.tsx'
import { showCustomizePage } from '#renderer/shell/stores/customize.ts'
import { featureLine, featureName, hasSettings } from './feature.ts'
import styles from './features.module.css'

/**
 * Receives the state that is wanted, not the present one.
 */
export type FeatureSwitch = (entry: PluginCatalogEntry, enabled: boolean) => void

interface FeatureRowProps {
  entry: PluginCatalogEntry
  onOpen(entry: PluginCatalogEntry): void
  /** For those that are being tried out. */
  onSwitch?: FeatureSwitch
}

/**
 * Shared by the rows and the settings page, so a feature has the same mark in both.
 */
export const FeatureMark = ({ entry }: { entry: PluginCatalogEntry }): ReactNode => {
  const Glyph = featureGlyph(entry.id, entry.title)
  return <GlyphMark icon={<Glyph size={20} />} size={48} />
}

/**
 * What can't be had is shown as off and locked, even if it is stored as enabled: enabled true with
 * available false gives an unchecked switch. No state is held here, so the position follows the
 * entry that the parent passes in after a change.
 */
export const FeaturePower = ({
  entry,
  onSwitch,
}: {
  entry: PluginCatalogEntry
  onSwitch: FeatureSwitch
}): ReactNode => (
  <Switch
    aria-label={featureName(entry)}
    checked={entry.enabled && entry.available}
    disabled={!entry.available}
    onCheckedChange={(enabled) => onSwitch(entry, enabled)}
  />
)

/**
 * Without a required restart the second part is false and gets filtered out, which leaves the one
 * word and no stray separator.
 */
export const experimentFacts = ({ restart_required }: PluginCatalogEntry): string =>
  [translate('plugins.experimental'), restart_required && translate('plugins.restart_required')]
    .filter(Boolean)
    .join(' · ')

/**
 * Whether `onSwitch` is given decides two things together: the facts about being experimental and
 * the switch itself. Without it the row can only be opened. The line is repeated as a title, so
 * that it can be read in full where the row cuts it short.
 */
function FeatureRow({ entry, onOpen, onSwitch }: FeatureRowProps) {
  const line = featureLine(entry)
  return (
    <ThingRow
      mark={<FeatureMark entry={entry} />}
      name={featureName(entry)}
      facts={onSwitch && experimentFacts(entry)}
      line={line && <span title={line}>{line}</span>}
      onward={translate(hasSettings(entry) ? 'plugins.configure' : 'plugins.open')}
      onOpen={() => onOpen(entry)}
      data-feature={entry.id}
    >
      {onSwitch && <FeaturePower entry={entry} onSwitch={onSwitch} />}
    </ThingRow>
  )
}

/**
 * What both sections share; the experimental one adds its switch and its way to more.
 */
interface SectionProps {
  rows: readonly PluginCatalogEntry[]
  onOpen(entry: PluginCatalogEntry): void
}

/**
 * The small button beside a section's title that leads to a fuller place.
 */
const Onward = ({ label, onClick }: { label: string; onClick(): void }) => (
  <Button variant="ghost" data-size="compact" className={styles.onward} onClick={onClick}>
    {label}
    <ChevronRightIcon size={12} />
  </Button>
)

/**
 * Passes no `onSwitch` on, so these rows show neither a switch nor experimental facts. The button
 * in the title leads to the connectors page.
 */
export const BuiltinFeatureSection = ({ rows, onOpen }: SectionProps): ReactNode => (
  <ListSection
    title={translate('plugins.builtin_title')}
    aside={<Onward label={translate('settings.mcp.title')} onClick={() => showCustomizePage('connectors')} />}
  >
    <MeasuredList label={translate('plugins.builtin_title')} count={rows.length}>
      {rows.map((entry) => (
        <FeatureRow key={entry.id} {...{ entry, onOpen }} />
      ))}
    </MeasuredList>
  </ListSection>
)

/**
 * Stands alone or inside the section below. It passes `onSwitch` to each row, which is what marks
 * them as experimental. Rows are keyed by id, so the ids must be unique; `findFeatures` drops
 * duplicates for this reason among the experimental ones.
 */
export const ExperimentalFeatureList = ({
  rows,
  onOpen,
  onSwitch,
  expanded = false,
}: SectionProps & { onSwitch: FeatureSwitch; expanded?: boolean }): ReactNode => (
  <MeasuredList label={translate('plugins.experimental_title')} count={rows.length} expanded={expanded}>
    {rows.map((entry) => (
      <FeatureRow key={entry.id} {...{ entry, onOpen, onSwitch }} />
    ))}
  </MeasuredList>
)

/**
 * Takes `onMore` for the title and hands the rest to the list unchanged. `expanded` isn't among
 * its props, so the list inside keeps its default of false.
 */
export const ExperimentalFeatureSection = ({
  onMore,
  ...list
}: SectionProps & { onSwitch: FeatureSwitch; onMore(): void }): ReactNode => (
  <ListSection
    title={translate('plugins.experimental_title')}
    aside={<Onward label={translate('plugins.more')} onClick={onMore} />}
  >
    <ExperimentalFeatureList {...list} />
  </ListSection>
)
