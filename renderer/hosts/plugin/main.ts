import '#core/look/index.css'
import './page.css'
import { startPluginHost } from './host.ts'

startPluginHost()
