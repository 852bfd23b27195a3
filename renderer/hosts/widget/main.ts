/*
 * Starts the widget host as soon as the module loads.
 */
import { startWidgetHost } from './host.ts'

startWidgetHost()
