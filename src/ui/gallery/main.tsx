import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import '../styles.css'
import { Gallery } from './gallery.tsx'

const container = document.getElementById('gallery')
if (!container) throw new Error('The gallery page has no container')

createRoot(container).render(
  <StrictMode>
    <Gallery />
  </StrictMode>,
)
