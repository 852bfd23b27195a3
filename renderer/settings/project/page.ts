/*
 * Describes the project page to the settings catalogue, with its rows and the extra terms that go
 * with each. The row key project_skills is the one ProjectSkills looks for in targetRow and
 * matches, so both must change together.
 */
import { FolderIcon } from '#renderer/kit/icons/icons.ts'
import { settingsPage } from '#renderer/settings/catalogue/settingsPage.ts'

export default settingsPage('project', {
  icon: FolderIcon,
  needs: ['folders'],
  ownHeader: true,
  // A dynamic import, so the catalogue entry doesn't pull in the page's code.
  load: async () => (await import('./ProjectPage.tsx')).ProjectPage,
  rows: {
    'settings.section.project_folders': {
      project_folders: { label: 'settings.section.project_folders', terms: 'folder folders path directory repository' },
    },
    'settings.section.project_customizations': {
      project_customizations: {
        label: 'settings.section.project_customizations',
        terms: 'rules AGENTS.md skills agents mcp connectors tokens context budget',
      },
    },
    'settings.project.skills': {
      project_skills: { label: 'settings.project.skills', terms: 'skill skills instructions' },
    },
  },
})
