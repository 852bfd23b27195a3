/*
 * Draws the environments sheet only while its store says open; the sheet's code sits behind a
 * dynamic import.
 */
import type { ReactNode } from 'react'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { useEnvironmentsSheet } from '#renderer/shell/stores/environmentsSheet.ts'

const EnvironmentsSheet = lazyPart(async () => (await import('./sheet/EnvironmentsSheet.tsx')).EnvironmentsSheet)

export const OpenSheet = (): ReactNode => useEnvironmentsSheet().open && <EnvironmentsSheet />
