/** The settings of one feature, in place of the list. */
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react'
import type { PluginCatalogEntry } from '#core/engine/plugins.ts'
import { catalogUnavailableReason } from '#renderer/apps/features/entries.ts'
import { saveCatalogSettings } from '#renderer/apps/features/requests.ts'
import { catalogSettingsFields } from '#renderer/apps/features/settingsFields.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { isComposing, listen } from '#renderer/kit/core/page/dom.ts'
import { ArrowLeftIcon } from '#renderer/kit/icons/icons.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { isOverlayOpen } from '#renderer/shell/stores/focus.ts'
import { type Draft, isSame, settingsToSave, storedValues } from './draft.ts'
import { FeatureField } from './FeatureField.tsx'
import { experimentFacts, FeatureMark, FeaturePower, type FeatureSwitch } from './FeatureRows.tsx'
import { featureName } from './feature.ts'
import styles from './features.module.css'
import { openFeatureSettings } from './openFeatureSettings.ts'

interface FeatureSettingsPageProps {
  api: EngineHost
  entry: PluginCatalogEntry
  /** Only what is being tried out is switched here. */
  onSwitch?: FeatureSwitch | undefined
  onClose(): void
  /**
   * Called only after the Engine has accepted the settings; the parent is expected to bring a
   * fresh entry, from which this page takes what is stored.
   */
  onSaved(): void
}

/**
 * Edits a draft against what the entry says is stored. The draft lives only in this component, so
 * leaving the page drops whatever wasn't saved. Fields are locked while the feature isn't
 * available, but their values can still be read.
 */
export function FeatureSettingsPage({ api, entry, onSwitch, onClose, onSaved }: FeatureSettingsPageProps): ReactNode {
  const { id, available, description, restart_required } = entry
  const fields = catalogSettingsFields(entry.settings_schema)
  // Built anew on every render, with defaults filled in for missing keys, so it must be compared
  // by content and never by identity.
  const stored = storedValues(entry.settings, fields)
  // `of` remembers which stored values the draft was begun from; that is how a change underneath
  // is noticed.
  const [changed, setChanged] = useState<{ of: Draft; draft: Draft }>({ of: stored, draft: stored })
  const [isSaving, setSaving] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  const heading = useRef<HTMLHeadingElement>(null)
  // What is stored now may be something else than what the person began with.
  if (!isSame(changed.of, stored)) {
    // Set during render, so React renders again at once and the old draft is never shown. The next
    // pass finds `of` equal to `stored`, which ends the loop. With a stored 1 and a draft of 2, a
    // newly stored 3 makes the draft 3, and the edit is dropped.
    setChanged({ of: stored, draft: stored })
    setProblem(null)
  }
  const { draft } = changed
  const isDirty = !isSame(draft, stored)
  // Stamps the draft with the present stored values, so the check above doesn't throw the edit
  // away.
  const change = (next: Draft) => setChanged({ of: stored, draft: next })

  // The page takes the place of the list, so focus is moved to its heading for those who use a
  // keyboard or a screen reader. The negative tab index lets it take focus without becoming a tab
  // stop.
  useEffect(() => heading.current?.focus({ preventScroll: true }), [])
  const hearKey = useEffectEvent((event: KeyboardEvent) => {
    // Escape closes the page only if nobody else has dealt with it: not while text is being
    // composed, not during a save, and not while an overlay is open, which has the first claim to
    // the key.
    if (event.key !== 'Escape' || event.defaultPrevented || isComposing(event) || isSaving || isOverlayOpen()) return
    event.preventDefault()
    onClose()
  })
  // Listens once for the life of the page; `hearKey` still sees the latest `isSaving` and
  // `onClose`.
  useEffect(() => listen(window, 'keydown', hearKey), [])

  async function save() {
    const settings = settingsToSave(draft, fields)
    // Null means that a number field holds something that isn't a number. Nothing is sent then,
    // and the draft stays as it is for correction.
    if (!settings) return setProblem(translate('plugins.config.invalid_number'))
    setSaving(true)
    setProblem(null)
    const result = await saveCatalogSettings(api, id, settings)
    setSaving(false)
    // The draft isn't reset here. It stops counting as unsaved once the entry comes back with the
    // same values. After a failure it is kept, so that the person can try again.
    if (result.ok) onSaved()
    else setProblem(result.problem ?? translate('plugins.not_done'))
  }

  // Asked for only when the feature can't be had, so an available one shows no reason.
  const reason = available ? null : catalogUnavailableReason(entry)
  return (
    <div className={styles.page} data-feature-settings={id}>
      <Button variant="ghost" className={styles.back} icon={<ArrowLeftIcon />} onClick={onClose}>
        {translate('customize.plugins')}
      </Button>
      <header className={styles.head}>
        <FeatureMark entry={entry} />
        <div>
          <h1 ref={heading} tabIndex={-1}>
            {featureName(entry)}
          </h1>
          {onSwitch && <small>{experimentFacts(entry)}</small>}
        </div>
        <div>
          {onSwitch && <FeaturePower entry={entry} onSwitch={onSwitch} />}
          <Button
            variant="ghost"
            onClick={() => {
              // Leaves this page first and then goes where the id leads, which may be another page
              // of Customize or the settings.
              onClose()
              openFeatureSettings(id)
            }}
          >
            {translate('plugins.config.open_settings')}
          </Button>
        </div>
      </header>
      {description && <p className={styles.about}>{description}</p>}
      {restart_required && <Notice tone="warning" title={translate('plugins.restart_required.line')} />}
      {reason && <p role="status">{reason}</p>}
      {fields.length === 0 && <p>{translate('plugins.config.no_fields')}</p>}
      <div className={styles.fields}>
        {fields.map((field) => (
          <FeatureField
            key={field.key}
            field={field}
            value={draft[field.key]}
            disabled={!available}
            onChange={(value) => change({ ...draft, [field.key]: value })}
          />
        ))}
      </div>
      {problem && (
        <p role="alert" className={styles.problem}>
          {problem}
        </p>
      )}
      {fields.length > 0 && (
        <footer className={styles.footer}>
          {isDirty && translate('plugins.config.unsaved')}
          {isDirty && (
            <Button
              variant="ghost"
              disabled={isSaving}
              onClick={() => {
                // Going back to the stored values makes the draft equal to them, so the unsaved
                // note and this button disappear. An old problem would no longer fit, so it goes
                // too.
                change(stored)
                setProblem(null)
              }}
            >
              {translate('plugins.config.discard')}
            </Button>
          )}
          <Button variant="primary" loading={isSaving} disabled={!available || !isDirty} onClick={() => void save()}>
            {translate('connectors.edit.save')}
          </Button>
        </footer>
      )}
    </div>
  )
}
