import '#core/look/index.css'
import { createRoot } from 'react-dom/client'
import { FirstPage } from './FirstPage.tsx'
import { host } from './host.ts'

createRoot(document.getElementById('root')!).render(<FirstPage />)
requestAnimationFrame(() => setTimeout(() => host?.firstFrame(), 0))
