/** The page on which conversations begin, under a header that says where. */
import type { ReactNode } from 'react'
import { HeaderBar } from '#renderer/composer/header/HeaderBar.tsx'
import { joinPairs, useFolderLabel } from '#renderer/composer/header/placeLabel.ts'
import { useFolderMenuItems } from '#renderer/composer/home/folderMenu.tsx'
import { HomeView } from '#renderer/composer/home/HomeView.tsx'
import { ComposerContext } from '#renderer/foundation/kept/composer.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { FolderIcon } from '#renderer/kit/icons/icons.ts'
import { type Breadcrumb, Breadcrumbs } from '#renderer/kit/layout/breadcrumbs/Breadcrumbs.tsx'
import { useStartPlace } from '#renderer/composer/home/slots.ts'
import { Coverable } from './Coverable.tsx'
import { useComposerHandle } from './useComposerHandle.ts'

/**
 * HomeView stands outside Coverable, so only the header goes inert under the full view. The
 * composer inside it fills the handle that the context gives out.
 */
export function NewConversationView(): ReactNode {
  const { composer, composerRef } = useComposerHandle()
  return (
    <ComposerContext value={composer}>
      <Coverable>
        <HeaderBar title={<StartPlace />} />
      </Coverable>
      <HomeView composerRef={composerRef} />
    </ComposerContext>
  )
}

function StartPlace(): ReactNode {
  // Its result isn't needed: `translate` takes no locale, so this call is what ties the component
  // to the language.
  useLocale()
  const { environment, branch } = useStartPlace()
  const folder = useFolderLabel(null)
  const menu = useFolderMenuItems()

  // Stays empty with neither an environment nor a folder, and then only the name of this page is
  // shown. An environment wins over a folder, and has no menu.
  const items: Breadcrumb[] = []
  if (environment) items.push({ key: 'environment', label: joinPairs([environment.name, branch]) })
  else if (folder) {
    // The crumb shows the bare folder name. The longer label says to a screen reader that it is a
    // folder.
    const ariaLabel = joinPairs([translate('folder.label'), folder])
    items.push({ key: 'folder', label: folder, ariaLabel, mark: <FolderIcon size={14} />, menu })
  }
  return (
    <Breadcrumbs
      label={translate('projects.breadcrumb')}
      items={items}
      current={{ label: translate('nav.new_session') }}
    />
  )
}
