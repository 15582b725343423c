import { memo, type ReactNode } from 'react'
import { Button, IconButton } from '#ui/base/kit/button.tsx'
import type { IconComponent } from '#ui/base/kit/icons/define-icon.tsx'
import {
  Bold,
  ChevronDown,
  Code,
  Italic,
  MessageSquarePlus,
  Reset,
  Strikethrough,
} from '#ui/base/kit/icons/registry.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { Menu, MenuContent, MenuRadioGroup, MenuRadioItem, MenuTrigger } from '#ui/base/kit/menu.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { type BlockType, docBlockTypeLabels, type DocumentMode, docEditorModes, textFormats } from './document-modes.ts'
import type { DocumentSurface, SurfaceControls } from './document-surface.ts'
import { LinkControl } from './link-control.tsx'

const formatButtons: Readonly<Record<string, { readonly label: string; readonly icon: IconComponent }>> = {
  bold: { label: 'Bold', icon: Bold },
  italic: { label: 'Italic', icon: Italic },
  strikethrough: { label: 'Strikethrough', icon: Strikethrough },
  code: { label: 'Inline code', icon: Code },
}

const blockTypes = Object.keys(docBlockTypeLabels) as readonly BlockType[]

export interface DocumentToolbarProps {
  surface: DocumentSurface
  state: SurfaceControls
  mode: DocumentMode
  modes: readonly DocumentMode[]
  onMode: (mode: DocumentMode) => void
  /** Without it nobody can comment here. */
  onComment: (() => void) | undefined
  disabled: boolean
  end?: ReactNode
  className?: string | undefined
}

const Divider = () => <span aria-hidden className="mx-1.5 h-4 w-px shrink-0 bg-line" />

/** It stays as it is while the person writes. */
export const DocumentToolbar = memo(function DocumentToolbar(props: DocumentToolbarProps) {
  const { surface, state, mode, modes, onMode, onComment, disabled, end, className } = props
  const isEditing = mode === 'editing' && !disabled
  return (
    <div
      role="toolbar"
      aria-label="Document formatting"
      // The selection stays in the text.
      onMouseDown={(event) => event.preventDefault()}
      className={mergeClassNames('flex min-h-14 shrink-0 flex-wrap items-center gap-0.5 px-3 py-2', className)}
    >
      {mode !== 'viewing' && (
        <>
          <IconButton
            icon={Reset}
            label="Undo"
            size="compact"
            disabled={disabled || !state.canUndo}
            onClick={surface.undo}
          />
          <IconButton
            icon={<Icon icon={Reset} className="-scale-x-100" />}
            label="Redo"
            size="compact"
            disabled={disabled || !state.canRedo}
            onClick={surface.redo}
          />
          <Divider />
          <Menu>
            <MenuTrigger
              render={
                <Button
                  variant="quiet"
                  size="compact"
                  trailingIcon={ChevronDown}
                  disabled={!isEditing}
                  aria-label={`Text style: ${docBlockTypeLabels[state.block]}`}
                >
                  {docBlockTypeLabels[state.block]}
                </Button>
              }
            />
            <MenuContent>
              <MenuRadioGroup value={state.block}>
                {blockTypes.map((block) => (
                  // A list that is chosen again goes, so the same value counts too.
                  <MenuRadioItem key={block} value={block} closeOnClick onClick={() => surface.setBlock(block)}>
                    {docBlockTypeLabels[block]}
                  </MenuRadioItem>
                ))}
              </MenuRadioGroup>
            </MenuContent>
          </Menu>
          <Divider />
          {textFormats.map((format) => (
            <IconButton
              key={format}
              icon={formatButtons[format]!.icon}
              label={formatButtons[format]!.label}
              size="compact"
              pressed={state.formats.includes(format)}
              disabled={!isEditing}
              onClick={() => surface.toggleFormat(format)}
            />
          ))}
          <LinkControl isLink={state.isLink} disabled={!isEditing} onChange={surface.setLink} />
        </>
      )}
      {onComment && (
        <>
          {mode !== 'viewing' && <Divider />}
          <IconButton
            icon={MessageSquarePlus}
            label="Comment on selection"
            size="compact"
            disabled={disabled || !state.hasSelection}
            onClick={onComment}
          />
        </>
      )}
      <span className="ms-auto" />
      {modes.length > 1 && (
        <Menu>
          <MenuTrigger
            render={
              <Button
                variant="quiet"
                size="compact"
                trailingIcon={ChevronDown}
                aria-label={`Mode: ${docEditorModes[mode].label}`}
                className="text-fg"
              >
                {docEditorModes[mode].label}
              </Button>
            }
          />
          <MenuContent align="end">
            <MenuRadioGroup value={mode} onValueChange={onMode}>
              {modes.map((each) => (
                <MenuRadioItem key={each} value={each} closeOnClick className="h-auto">
                  <span className="block">{docEditorModes[each].label}</span>
                  <span className="block text-ui-sm text-fg-muted">{docEditorModes[each].description}</span>
                </MenuRadioItem>
              ))}
            </MenuRadioGroup>
          </MenuContent>
        </Menu>
      )}
      {end}
    </div>
  )
})
