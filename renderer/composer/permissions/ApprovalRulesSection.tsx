/** The saved rules as a section of the settings. */
import { type ReactNode, useEffect } from 'react'
import type { PermissionRule } from '#core/engine/permissions.ts'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { keepConfigRead } from '#renderer/foundation/engine/configChanged.ts'
import { permissionRuleSummary, ruleActionLabel, ruleLayerLabel } from '#renderer/foundation/permissions/words.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { SettingsBadge, SettingsSection } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import { type RulesState, usePermissionRules } from './rules.ts'

/** The settings draw it while their row `approval_rules` is visible. */
export function ApprovalRulesSection(): ReactNode {
  useLocale()
  // `workspace` and the engine's version and commit aren't drawn. They are taken so that a change
  // in them runs the effect below again.
  const { workspace, engine } = useHost(({ state }) => state)
  const isReady = engine.state === 'ready'
  // The answer and the running removal both come from this one call, and the rows get the same
  // object, so they agree on what is being removed.
  const rules = usePermissionRules()
  const { answer, load } = rules

  // biome-ignore lint/correctness/useExhaustiveDependencies: another folder or Engine has other rules
  useEffect(() => {
    // What `keepConfigRead` returns becomes the effect's cleanup, so React ends the former reading
    // before it starts one for another folder or Engine. While the Engine isn't ready nothing is
    // begun.
    if (isReady) return keepConfigRead(load)
  }, [load, isReady, workspace, engine.version, engine.commit])

  // Until the first answer nothing is drawn, so the text for no rules doesn't show while it is
  // still unknown whether there are some.
  if (!isReady || !answer) return null
  // Rules that can't be read also give an empty list here. That is why the drawing asks for
  // `unavailable` first; in the other order the person would be told that there are no rules.
  const listed = answer.status === 'ok' ? answer.rules : []
  // All three outcomes carry the same `data-setting`, so the row can be found whether there are
  // rules or not. The number beside the title appears only from one rule on.
  return (
    <SettingsSection
      title={translate('permission.grants')}
      action={listed.length > 0 && <SettingsBadge>{formatNumber(listed.length)}</SettingsBadge>}
    >
      {answer.status === 'unavailable' ? (
        <div role="status" data-setting="approval_rules" data-permission-rules-unavailable="">
          <Notice>{translate('permission.rules_unreadable')}</Notice>
        </div>
      ) : listed.length === 0 ? (
        <div role="status" data-setting="approval_rules" data-permission-rules-empty="">
          <Notice announce={false}>{translate('permission.no_rules')}</Notice>
        </div>
      ) : (
        <div data-setting="approval_rules" data-permission-rules="">
          {listed.map((rule) => (
            <RuleRow key={rule.removal_token} rule={rule} rules={rules} />
          ))}
        </div>
      )}
    </SettingsSection>
  )
}

/**
 * One removal runs at a time: the row whose token is in `removing` shows it as loading, and the
 * buttons of all rows are disabled until it is null again.
 */
function RuleRow({ rule, rules: { remove, removing } }: { rule: PermissionRule; rules: RulesState }) {
  // The whole token identifies the rule for the key, the loading state and the removal. Only the
  // row's id in the page is cut to twelve characters.
  const token = rule.removal_token
  // Redacted once, before it is used both as the visible label and in the button's spoken name, so
  // that neither shows what the other hides.
  const summary = redactCredentials(permissionRuleSummary(rule))
  return (
    <SettingRow
      id={`perm-rule-${token.slice(0, 12)}`}
      label={summary}
      line={ruleLayerLabel(rule.layer)}
      control={
        <>
          <Chip tone="muted">{ruleActionLabel(rule.action)}</Chip>
          <Button
            variant="ghost"
            aria-label={translate('permission.revoke_grant', { summary })}
            loading={removing === token}
            disabled={removing !== null}
            data-revoke-permission-rule={token}
            onClick={() => void remove(token)}
          >
            {translate('action.remove')}
          </Button>
        </>
      }
    />
  )
}
