import PencilEditFigure from '@hugeicons/core-free-icons/PencilEdit02Icon'
import { defineIcon } from '#ui/base/kit/icons/define-icon.tsx'

export const DraftIcon = defineIcon(PencilEditFigure, 'Draft')
