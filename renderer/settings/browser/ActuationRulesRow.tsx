/** Which sites the agent may open and use. */
import { type ReactNode, useRef, useState } from 'react'
import type { AgentRules } from '#core/records/browser.ts'
import { finishAll, useKeptText } from '#renderer/foundation/state/useKeptText.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { TextArea } from '#renderer/kit/field/TextArea.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import styles from './browser.module.css'
import { mostRules, parseRuleLines, type RuleLines } from './rules.ts'
import { useBrowserPrefs } from './useBrowserPrefs.ts'

export function ActuationRulesRow(): ReactNode {
  const toasts = useToastManager()
  const { host, prefs, setPrefs } = useBrowserPrefs()
  // Holds the rules as they were when editing began, and null means closed. The dialog exists only
  // while this is set, so each opening starts it anew.
  const [editing, setEditing] = useState<AgentRules | null>(null)
  const fail = () => void toasts.add({ title: translate('settings.not_saved') })

  /** Never with empty boxes for want of an answer: saving them would lift what the person has forbidden. */
  async function edit() {
    try {
      // Preferences already loaded are used as they are, and the host is asked only when there are
      // none. If that fails, the lines below are skipped and the dialog stays closed.
      const known = prefs ?? (await host.get())
      setPrefs(known)
      setEditing(known.agentRules)
    } catch {
      fail()
    }
  }
  async function save(agentRules: AgentRules) {
    try {
      // Only the rules are sent, and the answer becomes the shared preferences, from which the
      // summary takes its counts.
      setPrefs(await host.set({ agentRules }))
      setEditing(null)
      return true
    } catch {
      fail()
      // The dialog stays open because editing is untouched, and false tells it to keep the texts
      // that the person typed.
      return false
    }
  }

  // Unknown preferences count as no rules, so the summary is hidden until they arrive. Two allowed
  // and one denied make three, and the summary shows.
  const { allow = [], deny = [] } = prefs?.agentRules ?? {}
  return (
    <SettingRow
      id="browser_actuation_rules"
      label={translate('settings.row.browser_actuation_rules')}
      line={translate('settings.row.browser_actuation_rules.line')}
      extra={
        allow.length + deny.length > 0 && (
          <p className={styles.summary}>
            {translate('settings.browser.rules_summary', { allow: allow.length, deny: deny.length })}
          </p>
        )
      }
      control={
        <>
          <Button onClick={() => void edit()}>{translate('common.edit')}</Button>
          {editing && <RulesDialog rules={editing} onClose={() => setEditing(null)} onSave={save} />}
        </>
      }
    />
  )
}

interface RulesDialogProps {
  rules: AgentRules
  onClose(): void
  /** Answers whether they are saved. */
  onSave(rules: AgentRules): Promise<boolean>
}

const kinds = ['allow', 'deny'] as const

/**
 * Too many rules are answered with the limit, any other problem with the pattern that caused it.
 * Null means the lines can be saved.
 */
function problemOf(lines: RuleLines): string | null {
  if (lines.ok) return null
  return lines.kind === 'too_many'
    ? translate('settings.browser.rules_too_many', { max: mostRules })
    : translate('settings.browser.rules_invalid', { pattern: lines.pattern })
}

function RulesDialog({ rules, onClose, onSave }: RulesDialogProps) {
  // One rule per line: two patterns become two lines here, and parseRuleLines turns them back into
  // patterns on saving. The two keys differ so that the lists don't share a text.
  const texts = {
    allow: useKeptText('site rules allow', rules.allow.join('\n')),
    deny: useKeptText('site rules deny', rules.deny.join('\n')),
  }
  const [problems, setProblems] = useState<Record<keyof AgentRules, string | null>>({ allow: null, deny: null })
  const [isSaving, setSaving] = useState(false)
  const fields = { allow: useRef<HTMLTextAreaElement>(null), deny: useRef<HTMLTextAreaElement>(null) }

  // Runs on Cancel and after a save that worked. Closing the dialog in another way calls onClose
  // alone, and a failed save doesn't come here either.
  const finish = () => finishAll(Object.values(texts))
  function cancel() {
    finish()
    onClose()
  }
  async function save() {
    // Both boxes are parsed before anything is decided, so mistakes in both show at the same time.
    const allow = parseRuleLines(texts.allow.text)
    const deny = parseRuleLines(texts.deny.text)
    setProblems({ allow: problemOf(allow), deny: problemOf(deny) })
    // Nothing is sent unless both are fine. The focus goes to the first box with a problem: allow
    // if it is wrong, whether or not deny is too, and otherwise deny.
    if (!allow.ok || !deny.ok) return fields[allow.ok ? 'deny' : 'allow'].current?.focus()
    setSaving(true)
    // onSave answers false instead of throwing, so the next line is reached either way and the
    // buttons work again after a failure.
    if (await onSave({ allow: allow.patterns, deny: deny.patterns })) finish()
    setSaving(false)
  }
  // While saving, a request to close is ignored and Cancel is disabled, so the dialog is still
  // there to show the texts if the save fails.
  return (
    <ModalDialog
      open
      onOpenChange={(open) => open || isSaving || onClose()}
      initialFocus={fields.allow}
      title={translate('settings.browser.rules_title')}
      description={translate('settings.browser.rules_description')}
      closeLabel={translate('action.close')}
      actions={
        <>
          <Button variant="ghost" disabled={isSaving} onClick={cancel}>
            {translate('action.cancel')}
          </Button>
          <Button variant="primary" loading={isSaving} onClick={() => void save()}>
            {translate('settings.browser.rules_save')}
          </Button>
        </>
      }
    >
      <div className={styles.rules}>
        {kinds.map((kind) => (
          <TextArea
            key={kind}
            ref={fields[kind]}
            mono
            rows={4}
            maxRows={10}
            spellCheck={false}
            label={translate(`settings.browser.rules_${kind}_label`)}
            description={translate(`settings.browser.rules_${kind}_hint`)}
            error={problems[kind]}
            value={texts[kind].text}
            onValueChange={(text) => {
              texts[kind].write(text)
              // Typing clears the complaint about this box only. The other keeps its own until it
              // is edited or saved again.
              setProblems({ ...problems, [kind]: null })
            }}
          />
        ))}
      </div>
    </ModalDialog>
  )
}
