/** What a connector has answered, as a person reads it: one record, or a list of them. */
import type { ReactNode } from 'react'
import { redactCredentials, redactNamedValue } from '#core/secrets/credentials.ts'
import { humanizeIdentifier } from '#renderer/apps/records/identifier.ts'
import { LinkMenu } from '#renderer/content/links/LinkMenu.tsx'
import { brandKeyFor } from '#renderer/foundation/page/brands.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { cardValueText, mcpCardToolLabel } from '#renderer/foundation/thread/mcpCard.ts'
import type { McpCardCell, McpCardLink, McpResultCard } from '#renderer/foundation/thread/types.ts'
import { BrandMark } from '#renderer/kit/marks/BrandMark.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import styles from './cards.module.css'

type RecordCard = Extract<McpResultCard, { kind: 'record' }>
type ListCard = Extract<McpResultCard, { kind: 'list' }>

/**
 * The key goes along with the text because a value can be secret by its name alone: `hunter2`
 * under `api_key` reads `[redacted]`, while `yes` under `monkey` stays.
 */
const shown = ({ key, value }: McpCardCell) => redactNamedValue(key, cardValueText(value))

/**
 * Frames both kinds alike and leaves the inside to `RecordBody` or `ListBody`. A list is labelled
 * by its source, such as `Linear · List issues`, since its title may be missing; a record is
 * labelled by its title, redacted as in the heading so that the label gives away no more than the
 * heading does.
 */
export function ConnectorResultCard({ card }: { card: McpResultCard }): ReactNode {
  useLocale()
  const { server, kind } = card
  const source = translate('common.pair', { a: humanizeIdentifier(server), b: mcpCardToolLabel(card) })
  return (
    <section
      aria-label={kind === 'list' ? source : redactCredentials(card.title)}
      data-connector-card={kind}
      className={`card ${styles.card}`}
    >
      <p className={styles.source}>
        <BrandMark name={server} service={brandKeyFor(server)} kind="connector" size={16} />
        {source}
      </p>
      {kind === 'record' ? <RecordBody card={card} /> : <ListBody card={card} />}
    </section>
  )
}

/**
 * Title and status have no key to be judged by, so they are only searched for credentials, while
 * fields go through `shown`. Status, fields and link each leave no empty element behind when there
 * are none.
 */
function RecordBody({ card: { title, status, fields, link } }: { card: RecordCard }) {
  return (
    <>
      <header className={styles.title}>
        <h4>{redactCredentials(title)}</h4>
        {status && (
          <Chip tone="muted" data-card-status="">
            {redactCredentials(status)}
          </Chip>
        )}
      </header>
      {fields.length > 0 && (
        <dl className={styles.fields}>
          {fields.map((field) => (
            <div key={field.key}>
              <dt>{field.label}</dt>
              <dd>{shown(field)}</dd>
            </div>
          ))}
        </dl>
      )}
      {link && (
        <p data-card-link="">
          <LinkMenu href={link.url}>{translate('card.open', { host: link.host })}</LinkMenu>
        </p>
      )}
    </>
  )
}

/**
 * Columns set the order of the table, and each row is fitted to them. A line below tells how many
 * rows are shown when the total is greater, as in 3 of 23.
 */
function ListBody({ card }: { card: ListCard }) {
  const { title, columns, rows, total } = card
  // The tool's label stands in for a missing title. It names the scrolling section then, but isn't
  // shown as a heading.
  const name = redactCredentials(title ?? mcpCardToolLabel(card))
  return (
    <>
      {title && <h4>{name}</h4>}
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: what is wider than the card scrolls by keyboard too */}
      <section tabIndex={0} aria-label={translate('card.rows', { name })} data-card-scroll="" className={styles.rows}>
        <table>
          <thead>
            <tr>
              {columns.map(({ key, label }) => (
                <th key={key} scope="col" data-align={isNumeric(card, key) ? 'end' : undefined}>
                  {label}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {rows.map(({ cells, link }, at) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a result never changes
              <tr key={at}>
                {columns.map(({ key }, column) => {
                  // Found by key and not by place, so a row that lacks a value gets an empty cell
                  // and the values after it stay under their own headings.
                  const cell = cells.find((cell) => cell.key === key)
                  // Judged cell by cell: in a column of numbers, a text such as `n/a` isn't moved
                  // to the end.
                  const align = cell?.value.kind === 'number' ? 'end' : undefined
                  // The first column names the row and is the only one to carry its link. A row
                  // without a cell there has no link at all.
                  return column === 0 ? (
                    <th key={key} scope="row" data-align={align}>
                      {cell && <Linked link={link}>{shown(cell)}</Linked>}
                    </th>
                  ) : (
                    <td key={key} data-align={align}>
                      {cell && shown(cell)}
                    </td>
                  )
                })}
              </tr>
            ))}
          </tbody>
        </table>
      </section>
      {total > rows.length && (
        <p className={styles.source}>
          {translate('card.showing', { shown: formatNumber(rows.length), total: formatNumber(total) })}
        </p>
      )}
    </>
  )
}

/**
 * One number in any row is enough to align the heading to the end. Without rows it stays where it
 * is.
 */
const isNumeric = ({ rows }: ListCard, key: string) =>
  rows.some(({ cells }) => cells.some((cell) => cell.key === key && cell.value.kind === 'number'))

/**
 * An empty text gets no link, as there would be nothing to read or press. Without a link the text
 * stands plain.
 */
const Linked = ({ link, children }: { link: McpCardLink | null; children: string }) =>
  link && children ? <LinkMenu href={link.url}>{children}</LinkMenu> : children
