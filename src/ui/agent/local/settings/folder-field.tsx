import type { ReactNode } from 'react'
import { errorText } from '#shared/api-error.ts'
import { onFirstClick } from '#ui/base/common/first-click.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Field, FieldLabel } from '#ui/base/kit/field.tsx'
import { Input } from '#ui/base/kit/input.tsx'

export interface FolderFieldProps {
  folder: string
  onFolder: (folder: string) => void
  onError: (error: string | null) => void
  disabled?: boolean
  /** At the other end of the label's line. */
  action?: ReactNode
}

/** Asks the person for a folder of this computer. Null when they cancelled. */
export async function chooseFolder(): Promise<string | null> {
  return (await pageBridge.browseLocalAgentFolder?.()) ?? null
}

export function ProjectFolderField({ folder, onFolder, onError, disabled = false, action }: FolderFieldProps) {
  async function browse() {
    onError(null)
    try {
      const chosen = await chooseFolder()
      if (chosen !== null) onFolder(chosen)
    } catch (error) {
      onError(errorText(error, 'Could not open folders.'))
    }
  }
  return (
    <Field>
      <div className="flex h-5 items-center justify-between gap-2">
        <FieldLabel>Project folder</FieldLabel>
        {action}
      </div>
      <div className="flex gap-2">
        <Input
          id="local-project-folder"
          required
          spellCheck={false}
          title={folder}
          value={folder}
          disabled={disabled}
          onValueChange={onFolder}
          className="min-w-0 flex-1"
        />
        <Button variant="outline" disabled={disabled} onClick={onFirstClick(browse)}>
          Browse
        </Button>
      </div>
    </Field>
  )
}
