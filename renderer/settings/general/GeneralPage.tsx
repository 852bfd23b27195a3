/** How the person and their agent work together, day by day. */
import type { ReactNode } from 'react'
import { ApprovalRulesSection } from '#renderer/composer/permissions/ApprovalRulesSection.tsx'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { SandboxSection } from '#renderer/settings/sandbox/SandboxSection.tsx'
import { SchemaToggleRow, SettingsEngineGate } from '#renderer/settings/schemaRows/SchemaRows.tsx'
import { schemaRowValue, useSchemaRow } from '#renderer/settings/schemaRows/schema.ts'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import { AdvancedRows, RowsSection } from '#renderer/settings/window/RowsSection.tsx'
import { OrgLockedSettings } from '#renderer/settings/organization/policies/OrgLockedSettings.tsx'
import { SettingsSection } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { ArchiveIdleRow } from './ArchiveIdleRow.tsx'
import { BranchPrefixRow } from './BranchPrefixRow.tsx'
import { CloudPostureRow } from './CloudPostureRow.tsx'
import { AllowShellRow, AutoCompactThresholdRow, DefaultModeRow, PermissionPostureRow } from './engineRows.tsx'
import { InterfaceLayoutSetting } from './InterfaceLayoutSetting.tsx'
import { MidTurnEnterRow, SendKeyRow } from './inputRows.tsx'
import { PluginsRow } from './PluginsRow.tsx'
import { TtsVoiceSection } from './TtsVoiceSection.tsx'
import { WebSearchSection } from './WebSearchSection.tsx'

/**
 * Puts the sections in the order in which they show. Rows that change the Engine's settings, such
 * as the default mode, stand inside `SettingsEngineGate`; those for cloud posture, archiving and
 * the branch prefix have no gate of their own, as they don't work through the Engine of this
 * window.
 */
export function GeneralPage(): ReactNode {
  // Called for its effect alone: it ties the page to the language, so that the texts are drawn
  // anew when that changes.
  useLocale()
  const { visible } = useSettingsWindow()
  // Only the text `false` counts as off; any other value keeps the threshold row. When it is off,
  // the id is missing from the list for `AdvancedRows` and the row itself is `false`, so the two
  // must be changed together.
  const compacts = schemaRowValue(useSchemaRow('auto_compact')) !== 'false'
  return (
    <>
      {visible('interface_layout') && <InterfaceLayoutSetting />}
      <RowsSection
        title="settings.section.permissions"
        rows={{
          permission_posture: (
            <SettingsEngineGate>
              <PermissionPostureRow />
            </SettingsEngineGate>
          ),
          cloud_posture: <CloudPostureRow />,
        }}
      />
      <AdvancedPermissions />
      <RowsSection
        title="settings.section.input_box"
        rows={{ mid_turn_enter: <MidTurnEnterRow />, send_key: <SendKeyRow /> }}
      />
      <TtsVoiceSection />
      <RowsSection
        title="settings.section.sessions"
        rows={{
          default_mode: (
            <SettingsEngineGate>
              <DefaultModeRow />
            </SettingsEngineGate>
          ),
          archive_idle: <ArchiveIdleRow />,
        }}
      />
      <RowsSection title="settings.section.agent" rows={{ plugins: <PluginsRow /> }} />
      {visible('plugins') && <OrgLockedSettings page="tools" />}
      <WebSearchSection />
      <RowsSection title="settings.section.workspaces" rows={{ branch_prefix: <BranchPrefixRow /> }} />
      <AdvancedRows rows={['auto_compact', ...(compacts ? ['auto_compact_threshold_percent'] : [])]}>
        <RowsSection
          title="settings.section.context"
          ofEngine
          rows={{
            auto_compact: <SchemaToggleRow id="auto_compact" />,
            auto_compact_threshold_percent: compacts && <AutoCompactThresholdRow />,
          }}
        />
      </AdvancedRows>
    </>
  )
}

/**
 * What shows depends on the Engine. If it isn't ready and the row for the permission posture is
 * visible, nothing does. If it isn't ready and that row is hidden, or it is ready but not settled,
 * only the gated shell section is drawn, whether or not its row is visible. Once ready and
 * settled, each part goes by its own visibility.
 */
function AdvancedPermissions() {
  const { visible, ready, settled, host } = useSettingsWindow()
  // Why the Engine is away stands above, where its first row was.
  if (!ready && visible('permission_posture')) return null
  // These are the four rows that can appear below; the sandbox section stands for two of them and
  // is drawn if either is visible. Its key is the workspace, so another folder starts it with
  // fresh state instead of what was being edited for the last one.
  return (
    <AdvancedRows rows={['allow_shell', 'sandbox', 'sandbox_deny_globs', 'approval_rules']}>
      {(visible('allow_shell') || !ready || !settled) && (
        <SettingsSection>
          <SettingsEngineGate>
            <AllowShellRow />
          </SettingsEngineGate>
        </SettingsSection>
      )}
      {ready && settled && (
        <>
          {(visible('sandbox') || visible('sandbox_deny_globs')) && <SandboxSection key={host.workspace} />}
          {visible('approval_rules') && <ApprovalRulesSection />}
        </>
      )}
    </AdvancedRows>
  )
}
