import { type FormEvent, useState } from 'react'
import { errorText } from '#shared/api-error.ts'
import { Button } from '../../kit/button.tsx'
import { Field } from '../../kit/field.tsx'
import { Input } from '../../kit/input.tsx'
import { appearanceStore } from '../page-appearance.ts'
import { themeNameLimit } from '../preferences.ts'

/** `onResult` gets the reason of a failure, or null after a success. */
export function SaveThemeForm({ onResult }: { onResult(error: string | null): void }) {
  const [name, setName] = useState('')

  function save(event: FormEvent) {
    event.preventDefault()
    try {
      appearanceStore.saveTheme(name)
      setName('')
      onResult(null)
    } catch (error) {
      onResult(errorText(error, 'Could not save theme.'))
    }
  }

  return (
    <form className="flex items-end gap-2" onSubmit={save}>
      <Field className="flex-1" label="Save as a theme">
        <Input
          id="theme-name"
          variant="soft"
          placeholder="My theme"
          autoComplete="off"
          maxLength={themeNameLimit}
          value={name}
          onValueChange={setName}
        />
      </Field>
      <Button type="submit" variant="outline" size="compact-md" disabled={name.trim() === ''}>
        Save theme
      </Button>
    </form>
  )
}
