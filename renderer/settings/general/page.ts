/*
 * Describes the general page to the settings catalogue: its icon, how to get its component and,
 * section by section, its rows. The rows are plain data. `needs` names what has to be present,
 * `when` decides from the current state, `setting` ties a row to an engine key, and `terms` holds
 * words to search by. The components that draw the rows use the same ids, so the two have to be
 * changed together.
 */
import { isCustomizePageAvailable } from '#renderer/foundation/page/host.ts'
import { CustomizeIcon } from '#renderer/kit/icons/icons.ts'
import { settingsPage } from '#renderer/settings/catalogue/settingsPage.ts'

/**
 * Several rows may lean on one engine key: both sandbox rows name 'permission_posture', having no
 * key of their own here. Terms are not translated and may hold words the row never shows, such as
 * 'isolation' for the sandbox. A label or line given here should be the text key that the row's
 * component uses, as 'search_consent.provider' is, so that a row goes by one name.
 */
export default settingsPage('general', {
  icon: CustomizeIcon,
  // Imported only when called for, so the component and what it alone imports need not be loaded
  // just to list or search the rows. The icon, labels and terms are at hand before that.
  load: async () => (await import('./GeneralPage.tsx')).GeneralPage,
  rows: {
    'settings.section.interface': {
      interface_layout: { line: null, terms: 'interface layout knowledge engineering mode' },
    },
    'settings.section.permissions': {
      permission_posture: {
        needs: ['thisComputer', 'engine'],
        setting: 'permission_posture',
        terms: 'permission_posture permission permissions approval this computer local',
      },
      cloud_posture: {
        needs: ['platform'],
        terms: 'cloud permission permissions posture policy ask full access',
      },
      allow_shell: {
        needs: ['thisComputer', 'engine'],
        setting: 'allow_shell',
        advanced: true,
        terms: 'allow_shell shell terminal commands',
      },
      sandbox: {
        label: 'sandbox.section.title',
        line: 'settings.sandbox.profile.line',
        needs: ['thisComputer', 'engine'],
        setting: 'permission_posture',
        advanced: true,
        parts: [
          'sandbox.os.linux.label',
          'sandbox.os.macos.label',
          'sandbox.os.windows.label',
          'sandbox.credentials.label',
          'settings.sandbox.profile.label',
          'settings.sandbox.network.label',
        ],
        terms:
          'sandbox .ridavuz/sandbox.toml seatbelt bubblewrap isolation containment profile network strict read-only permission permissions',
      },
      sandbox_deny_globs: {
        label: 'settings.sandbox.deny.label',
        line: 'settings.sandbox.deny.line',
        needs: ['thisComputer', 'engine'],
        setting: 'permission_posture',
        advanced: true,
        terms: 'deny glob globs pattern secrets credentials ssh env sandbox permission permissions',
      },
      approval_rules: {
        label: 'permission.grants',
        line: null,
        needs: ['thisComputer', 'engine'],
        advanced: true,
        terms: 'approval approvals rules allowed always grants revoke permissions.toml permission permissions',
      },
    },
    'settings.section.input_box': {
      mid_turn_enter: { terms: 'enter queue queued steer send immediately composer shortcut' },
      send_key: { terms: 'send enter return cmd+enter ctrl+enter newline composer shortcut' },
    },
    'settings.section.voice_mode': {
      tts_voice: { needs: ['thisComputer', 'engine'], terms: 'voice speech read aloud tts' },
    },
    'settings.section.sessions': {
      default_mode: {
        needs: ['thisComputer', 'engine'],
        setting: 'default_mode',
        terms: 'default_mode plan mode',
      },
      archive_idle: { needs: ['thisComputer'], terms: 'archive inactive idle cleanup' },
    },
    'settings.section.context': {
      auto_compact: {
        needs: ['thisComputer', 'engine'],
        setting: 'auto_compact',
        advanced: true,
        terms: 'auto_compact compact context',
      },
      auto_compact_threshold_percent: {
        needs: ['thisComputer', 'engine'],
        setting: 'auto_compact_threshold_percent',
        advanced: true,
        terms: 'auto_compact_threshold_percent compact threshold context',
      },
    },
    'settings.section.agent': {
      plugins: {
        // Asked through a function, so the answer is that of the moment and not of module loading.
        // The row is a mere way to that page and would lead nowhere without it.
        when: () => isCustomizePageAvailable('plugins'),
        terms: 'plugins extensions connectors mcp skills hooks customize',
      },
    },
    'settings.section.web_search': {
      search_third_party: {
        label: 'search_consent.title',
        needs: ['thisComputer', 'engine'],
        // False both while there is no config yet and when the config lacks this setting. The
        // row's component makes a check of its own as well, on the mode it gets from the same
        // value.
        when: ({ config }) => Boolean(config?.search_third_party),
        terms:
          'search web search third-party third party search_third_party privacy consent firecrawl duckduckgo bing tavily',
      },
      search_provider: {
        label: 'search_consent.provider',
        line: 'search_consent.body',
        needs: ['thisComputer', 'engine'],
        // Depends on the consent setting and not on `search_provider`, so the row also appears
        // when no provider has been saved; its select then shows 'any'.
        when: ({ config }) => Boolean(config?.search_third_party),
        terms: 'search web search search provider search_provider provider firecrawl duckduckgo bing tavily',
      },
    },
    'settings.section.workspaces': {
      branch_prefix: { needs: ['folders', 'devSurface'], terms: 'branch git worktree' },
    },
  },
})
