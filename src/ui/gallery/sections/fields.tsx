import { Checkbox } from '#ui/base/kit/checkbox.tsx'
import { Field, FieldError, FieldGroup, FieldTitle, Label } from '#ui/base/kit/field.tsx'
import { Fieldset, FieldsetLegend } from '#ui/base/kit/fieldset.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import {
  InputGroup,
  InputGroupAddon,
  InputGroupButton,
  InputGroupInput,
  InputGroupTextarea,
} from '#ui/base/kit/input-group.tsx'
import { Input } from '#ui/base/kit/input.tsx'
import { Inline } from '#ui/base/kit/layout.tsx'
import { Separator } from '#ui/base/kit/separator.tsx'
import { Switch } from '#ui/base/kit/switch.tsx'
import { Textarea } from '#ui/base/kit/textarea.tsx'
import { Column, Samples, useTexts } from '../sample.tsx'

const sizes = ['sm', 'md', 'lg'] as const
const variants = ['field', 'soft', 'bare'] as const
const groupVariants = ['default', 'floating', 'hairline', 'composer', 'soft'] as const
const { ArrowUp, Copy, Paperclip, Search } = iconRegistry

export function FieldSamples() {
  const texts = useTexts()
  return (
    <>
      <Samples name="Inputs: field, soft, bare" align="start">
        {variants.map((variant) => (
          <Column key={variant} width={280}>
            {sizes.map((size) => (
              <Input key={size} aria-label={size} variant={variant} size={size} placeholder={`${variant}, ${size}`} />
            ))}
            <Input aria-label="Filled" variant={variant} defaultValue={texts.sentence} />
            <Input aria-label="Invalid" variant={variant} defaultValue="Invalid" invalid />
            <Input aria-label="Disabled" variant={variant} defaultValue="Disabled" disabled />
          </Column>
        ))}
      </Samples>
      <Samples name="Other types">
        <Input aria-label="Colour" type="color" defaultValue="#1d5fd1" />
        <Input aria-label="File" type="file" className="w-70" />
        <Input aria-label="Number" type="number" defaultValue={12} className="w-24" />
        <Input aria-label="Date" type="date" defaultValue="2026-05-14" className="w-40" />
        <Input aria-label="Search" type="search" defaultValue="refunds" className="w-40" />
      </Samples>
      <Samples name="Fields" align="start">
        <Column width={280}>
          <FieldGroup>
            <Field label="Name" description={texts.sentence}>
              <Input placeholder="Ledger" />
            </Field>
            <Field label="Address" error="This address is taken.">
              <Input defaultValue="ledger" />
            </Field>
            <Field label="Disabled" description="Nobody can change this." disabled>
              <Input defaultValue="Fixed" />
            </Field>
          </FieldGroup>
        </Column>
        <Column width={280}>
          <FieldGroup>
            <Field orientation="horizontal" label="Replies" description={texts.sentence}>
              <Switch />
            </Field>
            <Field orientation="horizontal" label="Ask first" controlPosition="start">
              <Checkbox defaultChecked />
            </Field>
            <Field orientation="horizontal" label="Remember" description="For 30 days" controlPosition="start">
              <Checkbox />
            </Field>
            <Field orientation="horizontal" label="Disabled" disabled>
              <Switch />
            </Field>
          </FieldGroup>
        </Column>
        <Column width={280}>
          <FieldGroup>
            <Field variant="card" orientation="horizontal" label="Share" description={texts.sentence}>
              <Switch defaultChecked />
            </Field>
            <Field variant="card" orientation="horizontal" label="Keep a log" controlPosition="start">
              <Checkbox />
            </Field>
            <Field variant="card" orientation="horizontal" label="Disabled card" disabled>
              <Switch />
            </Field>
          </FieldGroup>
        </Column>
      </Samples>
      <Samples name="Fieldset, and parts outside a field" align="start">
        <Column width={280}>
          <Fieldset>
            <FieldsetLegend>Notifications</FieldsetLegend>
            <FieldGroup>
              <Field orientation="horizontal" label="By email">
                <Switch size="sm" defaultChecked />
              </Field>
              <Field orientation="horizontal" label="On this computer">
                <Switch size="sm" />
              </Field>
            </FieldGroup>
          </Fieldset>
        </Column>
        <Column width={280}>
          <Fieldset>
            <FieldsetLegend variant="label">Small legend</FieldsetLegend>
            <FieldTitle>Field title</FieldTitle>
            <Label weight="regular">Plain label</Label>
            <FieldError>Something went wrong. Try again.</FieldError>
          </Fieldset>
        </Column>
      </Samples>
      <Samples name="Input groups" align="start">
        <Column width={280}>
          {sizes.map((size) => (
            <InputGroup key={size} size={size}>
              <InputGroupAddon>
                <Icon icon={Search} size="sm" />
              </InputGroupAddon>
              <InputGroupInput aria-label={size} placeholder={`Search, ${size}`} />
              <InputGroupAddon align="end">
                <InputGroupButton icon={Copy} label="Copy" />
              </InputGroupAddon>
            </InputGroup>
          ))}
          <InputGroup>
            <InputGroupInput aria-label="Invalid" defaultValue="Invalid" invalid />
            <InputGroupAddon align="end">.example.com</InputGroupAddon>
          </InputGroup>
          <InputGroup>
            <InputGroupAddon>https://</InputGroupAddon>
            <InputGroupInput aria-label="Disabled" defaultValue="disabled" disabled />
          </InputGroup>
        </Column>
        <Column width={280}>
          {groupVariants.map((variant) => (
            <InputGroup key={variant} variant={variant}>
              <InputGroupInput aria-label={variant} placeholder={variant} />
              <InputGroupAddon align="end">.com</InputGroupAddon>
            </InputGroup>
          ))}
        </Column>
        <Column width={280}>
          <InputGroup variant="composer">
            <InputGroupTextarea aria-label="Message" placeholder="Message Ledger" />
            <InputGroupAddon align="block-end">
              <InputGroupButton icon={Paperclip} label="Attach" size="sm" />
              <InputGroupButton icon={ArrowUp} label="Send" size="sm" variant="ink" className="ms-auto" />
            </InputGroupAddon>
          </InputGroup>
          <InputGroup>
            <InputGroupTextarea aria-label="Notes" defaultValue={texts.sentence} />
          </InputGroup>
        </Column>
      </Samples>
      <Samples name="Text areas" align="start">
        {variants.map((variant) => (
          <Column key={variant} width={280}>
            <Textarea aria-label={variant} variant={variant} placeholder={variant} />
            <Textarea
              aria-label="Grows"
              variant={variant}
              minRows={1}
              maxRows={4}
              defaultValue={`${texts.sentence} ${texts.sentence}`}
            />
            <Textarea aria-label="Invalid" variant={variant} minRows={1} invalid defaultValue="Invalid" />
          </Column>
        ))}
        <Column width={280}>
          <Textarea aria-label="Resizable" autoSize={false} placeholder="Resized by hand" />
          <Textarea aria-label="Disabled" disabled defaultValue="Disabled" />
        </Column>
      </Samples>
      <Samples name="Separators" align="start">
        <Column>
          <Separator />
          <Separator tone="strong" />
          <Separator tone="soft" />
          <Inline gap="md" style={{ height: 20 }}>
            One <Separator orientation="vertical" /> two
          </Inline>
        </Column>
      </Samples>
    </>
  )
}
