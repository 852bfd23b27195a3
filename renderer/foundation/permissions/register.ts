/*
 * Importing this connects permission defaults to new threads and outdates them when the
 * configuration changes.
 */
import { followConfig } from '#renderer/foundation/engine/configChanged.ts'
import { fill, newThreadDefaults } from '#renderer/foundation/slots.ts'
import { outdatePermissionDefaults, permissionDefaultsBody } from './defaults.ts'

fill(newThreadDefaults, permissionDefaultsBody)
followConfig(outdatePermissionDefaults)
