import ImageFigure from '@hugeicons/core-free-icons/Image01Icon'
import { defineIcon } from '#ui/base/kit/icons/define-icon.tsx'

export const ImageIcon = defineIcon(ImageFigure, 'Image')
