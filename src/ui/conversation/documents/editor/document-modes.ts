import type { TextFormatType } from 'lexical'

export type DocumentMode = 'editing' | 'suggesting' | 'viewing'

export const docEditorModes: Readonly<Record<DocumentMode, { readonly label: string; readonly description: string }>> =
  {
    editing: { label: 'Editing', description: 'Change the text directly' },
    suggesting: { label: 'Suggesting', description: 'Your edits become suggestions' },
    viewing: { label: 'Viewing', description: 'Read without changing anything' },
  }

export const docBlockTypeLabels = {
  paragraph: 'Text',
  h1: 'Heading 1',
  h2: 'Heading 2',
  h3: 'Heading 3',
  quote: 'Quote',
  code: 'Code block',
  bullet: 'Bulleted list',
  number: 'Numbered list',
  check: 'Checklist',
} as const

export type BlockType = keyof typeof docBlockTypeLabels

export const textFormats: readonly TextFormatType[] = ['bold', 'italic', 'strikethrough', 'code']
