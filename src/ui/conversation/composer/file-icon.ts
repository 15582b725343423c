import CsvFigure from '@hugeicons/core-free-icons/Csv01Icon'
import DocumentFigure from '@hugeicons/core-free-icons/Doc01Icon'
import PdfFigure from '@hugeicons/core-free-icons/Pdf01Icon'
import SlidesFigure from '@hugeicons/core-free-icons/Ppt01Icon'
import SheetFigure from '@hugeicons/core-free-icons/Xls01Icon'
import ArchiveFigure from '@hugeicons/core-free-icons/Zip01Icon'
import { defineIcon } from '#ui/base/kit/icons/define-icon.tsx'
import { Code, FileText } from '#ui/base/kit/icons/registry.ts'

const tones = {
  green: 'bg-tone-success-subtle text-tone-success',
  red: 'bg-tone-danger-subtle text-tone-danger',
  blue: 'bg-tone-info-subtle text-tone-info',
  amber: 'bg-tone-warning-subtle text-tone-warning',
  grey: 'bg-surface-hover text-fg-muted',
}

const kinds = [
  { endings: ['csv', 'tsv'], icon: defineIcon(CsvFigure, 'CsvFile'), tone: tones.green },
  { endings: ['xls', 'xlsx', 'ods', 'numbers'], icon: defineIcon(SheetFigure, 'SheetFile'), tone: tones.green },
  { endings: ['pdf'], icon: defineIcon(PdfFigure, 'PdfFile'), tone: tones.red },
  { endings: ['doc', 'docx', 'odt', 'rtf', 'pages'], icon: defineIcon(DocumentFigure, 'TextFile'), tone: tones.blue },
  { endings: ['ppt', 'pptx', 'odp', 'key'], icon: defineIcon(SlidesFigure, 'SlidesFile'), tone: tones.amber },
  { endings: ['zip', 'gz', 'tar', '7z', 'rar'], icon: defineIcon(ArchiveFigure, 'ArchiveFile'), tone: tones.grey },
  { endings: ['js', 'ts', 'jsx', 'tsx', 'py', 'rb', 'go', 'rs', 'json', 'html', 'css'], icon: Code, tone: tones.grey },
]

const anyFile = { icon: FileText, tone: tones.grey }

/** The icon of a file and the colours of its tile, by the ending of its name. */
export function fileIcon(fileName: string) {
  const ending = fileName.slice(fileName.lastIndexOf('.') + 1).toLowerCase()
  return kinds.find(({ endings }) => endings.includes(ending)) ?? anyFile
}
