import { ModelsIcon } from '#renderer/kit/icons/icons.ts'
import { settingsPage } from '#renderer/settings/catalogue/settingsPage.ts'

export default settingsPage('models', {
  icon: ModelsIcon,
  needs: ['thisComputer'],
  ownHeader: true,
  load: async () => (await import('./ModelsSettingsPage.tsx')).ModelsSettingsPage,
  rows: {
    'settings.page.models': {
      models: {
        label: 'customize.models',
        line: 'customize.models.subtitle',
        parts: ['models.default', 'settings.thinking', 'models.agents'],
        terms:
          'model models provider providers key keys api default default_model thinking reasoning effort reasoning_effort openai anthropic openrouter ollama agent agents acp',
      },
    },
  },
})
