/** The rows of the picker. Name, abilities and owner each have a column, so that prices compare down the list. */
import { memo, type ReactNode } from 'react'
import type { ModelPickerRow, ModelPickerSection } from '#renderer/composer/models/list/rows.ts'
import { highlightMatches } from '#renderer/composer/models/list/search.ts'
import { brandKeyFor } from '#renderer/foundation/page/brands.ts'
import { googleRouteNote, modelDetailsText } from '#renderer/foundation/page/modelDetails.ts'
import type { CatalogModel, CatalogProvider } from '#renderer/foundation/models/records.ts'
import { isDefaultModelUsable, isModelUsable } from '#renderer/foundation/models/usable.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { CheckIcon, PinIcon } from '#renderer/kit/icons/icons.ts'
import { CountTicker } from '#renderer/kit/layout/pieces/CountTicker.tsx'
import { BrandMark } from '#renderer/kit/marks/BrandMark.tsx'
import { brandKindOf } from '#renderer/kit/marks/brandGlyphs.ts'
import { CommandGroup, CommandGroupLabel, CommandItemPart } from '#renderer/kit/pickers/command/Command.tsx'
import styles from './picker.module.css'

interface SectionProps {
  section: ModelPickerSection
  /** Those of it that are drawn. */
  rows: readonly ModelPickerRow[]
  /** What was typed. */
  query: string
  /** The rows of what is in use. */
  used: readonly string[]
  /** The row that new conversations begin with. */
  defaultKey: string | null
  /** Null where nothing can be pinned. */
  pinned: readonly string[] | null
  /** `event`: the press, where it was one. A row stays busy while its promise lasts. */
  onPick(row: ModelPickerRow, event: Event): unknown
}

/**
 * Draws the given rows only, but counts by the whole section, so the number in the heading doesn't
 * grow as more rows are drawn.
 */
export function PickerSection({ section, rows, query, used, defaultKey, pinned, onPick }: SectionProps): ReactNode {
  const { value, label, items } = section
  // A shortened group ends in a "more" row that knows the full count. For 12 models the section
  // has 9 items, and the heading must say 12 and not 9.
  const last = items.at(-1)
  return (
    <CommandGroup id={value} data-section={value}>
      {label !== null && (
        <CommandGroupLabel className={styles.heading}>
          {label}
          <CountTicker value={last?.kind === 'more' ? last.count : items.length} max={999} />
        </CommandGroupLabel>
      )}
      {rows.map((row) => {
        // Compared by row value, so it works for models, agents and agent models alike.
        const isUsed = used.includes(row.value)
        // Only a model can be disabled; agents and "more" rows can always be picked. A model's row
        // value is its key, which is why it can be looked up among the pinned keys. No list of
        // pins gives null and not false.
        return (
          <CommandItemPart
            key={row.value}
            value={row.value}
            className={styles.row}
            disabled={row.kind === 'model' && !isModelUsable(row.model)}
            onSelect={(event) => onPick(row, event)}
            data-row={row.value}
            data-kind={row.kind}
            data-current={isUsed ? '' : undefined}
          >
            <RowContent
              {...{ row, query, isUsed }}
              isDefault={row.value === defaultKey}
              isPinned={pinned?.includes(row.value) ?? null}
            />
          </CommandItemPart>
        )
      })}
    </CommandGroup>
  )
}

interface RowProps {
  row: ModelPickerRow
  query: string
  /**
   * This and the two below are worked out by the section, so a row gets plain values that memo can
   * compare and not whole lists.
   */
  isUsed: boolean
  isDefault: boolean
  /**
   * Null where pinning isn't offered: then the row has no pin at all, while false draws one that
   * isn't set.
   */
  isPinned: boolean | null
}

/**
 * Drawn again only if a prop differs. Rows are compared by identity, so one that was built anew is
 * drawn again even with the same content.
 */
const RowContent = memo(function RowContent({ row, query, isUsed, isDefault, isPinned }: RowProps): ReactNode {
  // Must stay above the early return, as hooks run in the same order each time. It also lets a
  // change of language through, which memo would stop because no prop differs.
  useLocale()
  // This row has no columns. Past this line the row is a model, an agent or an agent's model.
  if (row.kind === 'more') return <span className={styles.more}>{translate('model.show_all', { n: row.count })}</span>
  const name = row.kind === 'model' ? row.model.name : row.kind === 'agent' ? row.agent.name : row.choice.name
  // Conditions that fail leave false in the list; the filter below takes those out before joining,
  // so no separator stands alone.
  const notes = [isDefault && translate('model.session_default'), ...(row.kind === 'model' ? notesOf(row.model) : [])]
  const note = notes.filter(Boolean).join(' · ')
  // Agents get an empty span for the facts, so that the owner stays in its column. An agent's row
  // shows its version there, a model of an agent shows the agent's name.
  return (
    <>
      <span className={styles.tick}>
        {isUsed && (
          <>
            <CheckIcon size={14} />
            <span className="unseen">{translate('model.section_current')}</span>
          </>
        )}
      </span>
      <span className={styles.name} title={[name, note].filter(Boolean).join('\n')}>
        <span className="cut">
          {highlightMatches(name, query).map(({ text, hit }, at) =>
            // biome-ignore lint/suspicious/noArrayIndexKey: pieces of one text have no other name
            hit ? <mark key={at}>{text}</mark> : text,
          )}
        </span>
        {note && <small className="cut">{note}</small>}
      </span>
      {row.kind === 'model' ? (
        <ModelColumns model={row.model} showProvider={row.showProvider} isPinned={isPinned} />
      ) : (
        <>
          <span className={styles.facts} />
          <span className={styles.owner}>
            <BrandMark
              kind="agent"
              name={row.agent.name}
              service={brandKeyFor(row.agent.id, row.agent.name)}
              size={16}
            />
            <span className="cut">{row.kind === 'agent' ? row.agent.version : row.agent.name}</span>
          </span>
        </>
      )}
    </>
  )
})

/** What one has to know of a model before choosing it. */
const notesOf = (model: CatalogModel) => [
  isDefaultModelUsable(model) && translate('model.provider_default'),
  /(?:^|[^a-z\d])preview(?:$|[^a-z\d])/i.test(model.id) && translate('artifacts.kind.preview'),
  googleRouteNote(model),
]

/** What it can and costs; of one that can't be had, only that. */
function factsOf(model: CatalogModel): string {
  // Price and abilities would mislead for a model that can't be chosen. PickerSection disables its
  // row by the same test.
  if (!isModelUsable(model)) return translate('model.not_ready')
  // The default turns a missing snapshot into null.
  const { context, price, images, tools, snapshot = null, route } = model
  // A model without a route counts as sure. With one, both must hold: a route that is advertised
  // but not ready still gets the note that it is unverified.
  const isSure = !route || (route.evidence === 'advertised' && route.readiness === 'ready')
  // Only a plain true counts as taking images; anything else is passed on as false.
  const details = modelDetailsText({ context, price, images: images === true, tools, snapshot })
  return [details, !isSure && translate('model.inventory_unverified')].filter(Boolean).join(' · ')
}

/**
 * Takes the type of isPinned from the row, so null means the same in both places.
 */
interface ColumnProps extends Pick<RowProps, 'isPinned'> {
  model: CatalogModel
  showProvider: boolean
}

/**
 * The columns to the right of the name, for models only.
 */
function ModelColumns({ model, showProvider, isPinned }: ColumnProps) {
  // Used twice: as the text, which may be cut, and as the title that shows it whole.
  const facts = factsOf(model)
  // The owner's span is there even if the provider isn't shown, which keeps the columns in line.
  // The pin has no handler of its own: a press on it reaches the row, whose onPick gets the event,
  // and the data attribute names the model.
  return (
    <>
      <span className={`cut ${styles.facts}`} title={facts}>
        {facts}
      </span>
      <span className={styles.owner}>
        {showProvider && (
          <>
            <ProviderMark provider={model.provider} />
            <span className="cut">{model.provider.name}</span>
          </>
        )}
      </span>
      {isPinned !== null && (
        // A row is one thing to a screen reader; there and by keys the button at the foot pins.
        <span
          aria-hidden
          className={styles.pin}
          title={translate(isPinned ? 'model.unpin' : 'model.pin')}
          data-model-pin={model.key}
          data-pinned={isPinned ? '' : undefined}
        >
          <PinIcon size={12} />
        </span>
      )}
    </>
  )
}

/**
 * Used by the rail too, so a provider has the same mark in both places. The route goes in beside
 * the kind, since providers of one kind can differ by it.
 */
export const ProviderMark = ({ provider: { kind, routeId, name } }: { provider: CatalogProvider }) => (
  <BrandMark name={name} kind={brandKindOf(kind, routeId)} service={brandKeyFor(kind, routeId, name)} size={16} />
)
