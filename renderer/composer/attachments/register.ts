/*
 * Listens for dropped files from loading on, before any composer registers.
 */
import { watchFileDrops } from './fileDrops.ts'

watchFileDrops()
