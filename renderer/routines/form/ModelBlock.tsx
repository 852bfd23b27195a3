/** On which computer it works, and which model thinks for it. */
import { type ReactNode, useId } from 'react'
import type { ModelCatalog } from '#renderer/foundation/models/records.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import fields from '#renderer/kit/field/fields.module.css'
import { ChevronsUpDownIcon, MonitorIcon } from '#renderer/kit/icons/icons.ts'
import { OptionMenu } from '#renderer/shell/pieces/OptionMenu.tsx'
import type { RoutineModel } from './choices.ts'
import styles from './form.module.css'

interface ModelBlockProps {
  /**
   * With null there are no groups to offer, so the block shows the model's word as plain text
   * instead of a menu.
   */
  catalog: ModelCatalog | null
  /**
   * Already resolved by the form: what the person picked, else the routine's own, else the
   * catalog's default. Null leaves the word for the default and no option marked as chosen.
   */
  model: RoutineModel | null
  onPick(key: string): void
}

/**
 * Keeps no state of its own: a pick goes up as a catalog key, the form writes it to the draft, and
 * the resolved model comes back as a prop.
 */
export function ModelBlock({ catalog, model, onPick }: ModelBlockProps): ReactNode {
  const titleId = useId()
  const word = model?.label ?? translate('routines.form.model_default')
  const label = translate('routines.form.model')
  // Groups keep the catalog's order of providers, and a provider with nothing usable gets none.
  // With two usable models at A and one unavailable at B, a single group is left, and a single
  // group goes without its provider's name as a heading.
  const groups = (catalog?.providers ?? []).flatMap((provider) => {
    // The assertion holds because this callback runs just for providers that came out of a catalog
    // that is there.
    const models = catalog!.models.filter((one) => one.provider.key === provider.key && !one.unavailable)
    return models.length > 0 ? [{ provider, models }] : []
  })
  return (
    <section className={styles.block} aria-labelledby={titleId}>
      <header>
        <MonitorIcon />
        <h2 id={titleId} data-routine-environment="">
          {translate(isMac ? 'environment.this_mac' : 'settings.row.this_computer')}
        </h2>
      </header>
      <div className={`card ${styles.card}`}>
        <div className={styles.pick}>
          <span aria-hidden>{label}</span>
          {groups.length === 0 ? (
            <span className="cut">{word}</span>
          ) : (
            <div className={styles.value}>
              <OptionMenu
                compact
                label={label}
                trigger={
                  <button type="button" className={fields.box} aria-label={`${label}: ${word}`} data-routine-model="">
                    <span className="cut">{word}</span>
                    <span className="space" />
                    <ChevronsUpDownIcon size={13} />
                  </button>
                }
                groups={groups.map(({ provider, models }) => ({
                  ...(groups.length > 1 && { label: provider.name }),
                  value: model?.key ?? null,
                  options: models.map(({ key, name }) => ({ value: key, label: name })),
                  onChange: onPick,
                }))}
              />
            </div>
          )}
        </div>
      </div>
      <p className={styles.hint}>{translate('routines.form.env_hint')}</p>
    </section>
  )
}
