import { startMcpAppHost } from './host.ts'

startMcpAppHost()
