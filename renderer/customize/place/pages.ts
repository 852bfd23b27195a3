/** The pages of Customize that there are. Each is fetched when it is first opened; what isn't here has no button, key or address. */
import type { ComponentType } from 'react'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import type { CustomizePage } from '#renderer/foundation/routes/routes.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { PageSkeleton } from './PageSkeleton.tsx'

export interface CustomizePageLine {
  id: CustomizePage
  title: TextKey
  /** It begins with a `CustomizePageHeader`. Those about tools are drawn once the Engine answers. */
  component: ComponentType
  /** What the person's account has of it. It needs no Engine. */
  account?: ComponentType<{ accountId: string }>
}

const AccountConnectorsGate = lazyPart(
  async () => (await import('#renderer/customize/account/AccountConnectorsPage.tsx')).AccountConnectorsPage,
  PageSkeleton,
)

export const customizePages: readonly CustomizePageLine[] = [
  {
    id: 'models',
    title: 'customize.models',
    component: lazyPart(
      async () => (await import('#renderer/customize/models/ModelsPage.tsx')).ModelsPage,
      PageSkeleton,
    ),
  },
  {
    id: 'ossels',
    title: 'customize.ossels',
    component: lazyPart(
      async () => (await import('#renderer/customize/ossels/OsselsPage.tsx')).OsselsPage,
      PageSkeleton,
    ),
  },
  {
    id: 'profiles',
    title: 'customize.profiles',
    component: lazyPart(
      async () => (await import('#renderer/customize/profiles/ProfilesPage.tsx')).ProfilesPage,
      PageSkeleton,
    ),
  },
  {
    id: 'plugins',
    title: 'customize.plugins',
    component: lazyPart(
      async () => (await import('#renderer/customize/plugins/page/PluginsPage.tsx')).PluginsPage,
      PageSkeleton,
    ),
    account: lazyPart(
      async () => (await import('#renderer/customize/account/SavedPluginsPage.tsx')).SavedPluginsPage,
      PageSkeleton,
    ),
  },
  {
    id: 'connectors',
    title: 'customize.connectors',
    component: lazyPart(
      async () => (await import('#renderer/customize/connectors/page/ConnectorsPage.tsx')).ConnectorsPage,
      PageSkeleton,
    ),
    account: AccountConnectorsGate,
  },
  {
    id: 'skills',
    title: 'customize.skills',
    component: lazyPart(
      async () => (await import('#renderer/customize/skills/SkillsPage.tsx')).SkillsPage,
      PageSkeleton,
    ),
  },
  {
    id: 'hooks',
    title: 'customize.hooks',
    component: lazyPart(async () => (await import('#renderer/customize/hooks/HooksPage.tsx')).HooksPage, PageSkeleton),
  },
]
