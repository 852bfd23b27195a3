import { useMemo } from 'react'
import type { ComposerApi } from '#renderer/composer/box/types.ts'
import { activeComposer, setActiveComposer } from '#renderer/foundation/kept/composer.ts'

/** A handle that is there before its composer and never changes, and the ref that ties the composer to it. */
export const useComposerHandle = () => useMemo(createComposerHandle, [])

function createComposerHandle() {
  let mounted: ComposerApi | null = null
  const composer: ComposerApi = {
    focus: () => mounted?.focus(),
    insert: (text) => mounted?.insert(text),
    restore: (text, images) => mounted?.restore(text, images),
    acceptsLocalTool: () => mounted?.acceptsLocalTool() ?? false,
  }
  function composerRef(api: ComposerApi | null) {
    if (api || activeComposer() === mounted) setActiveComposer(api)
    mounted = api
  }
  return { composer, composerRef }
}
