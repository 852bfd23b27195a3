/** How the host reads files of folders that commands and strangers write to. */
import * as disk from 'node:fs/promises'
import { createOrdinaryReader } from '#core/files/ordinary.ts'

export const { openOrdinary, readOrdinary, readOrdinaryText } = createOrdinaryReader(disk, Buffer)
