import {
  AlertDialog,
  AlertDialogClose,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
  AlertDialogTrigger,
} from '#ui/base/kit/alert-dialog.tsx'
import { Button } from '#ui/base/kit/button.tsx'
import {
  Dialog,
  DialogBody,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DialogTrigger,
  type DialogContentProps,
} from '#ui/base/kit/dialog.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { Input } from '#ui/base/kit/input.tsx'
import { Select } from '#ui/base/kit/select.tsx'
import { Sheet, SheetContent, SheetTrigger } from '#ui/base/kit/sheet.tsx'
import { Textarea } from '#ui/base/kit/textarea.tsx'
import { Tooltip } from '#ui/base/kit/tooltip.tsx'
import { Samples, useTexts } from '../sample.tsx'

const dialogs: { name: string; options: DialogContentProps }[] = [
  { name: 'Small', options: { size: 'sm' } },
  { name: 'Medium', options: {} },
  { name: 'Large and high', options: { size: 'lg', height: 'lg' } },
  { name: 'Without a close button', options: { showClose: false } },
  { name: 'Inset', options: { layout: 'inset' } },
]

const sides = ['right', 'left', 'bottom'] as const

function Contents({ bodyClassName }: { bodyClassName?: string }) {
  const texts = useTexts()
  return (
    <>
      <DialogHeader>
        <DialogTitle>{texts.title}</DialogTitle>
        <DialogDescription>{texts.sentence}</DialogDescription>
      </DialogHeader>
      <DialogBody className={bodyClassName}>
        <Field label="Name">
          <Input defaultValue={texts.label} />
        </Field>
        <Field label="Account">
          <Select
            options={[
              { value: 'main', label: 'Main account' },
              { value: 'travel', label: 'Travel' },
            ]}
            defaultValue="main"
            block
          />
        </Field>
        <Field label="Instructions">
          <Textarea placeholder="What should it look out for?" />
        </Field>
      </DialogBody>
      <DialogFooter>
        <DialogClose render={<Button variant="ghost" />}>Cancel</DialogClose>
        <Dialog>
          <DialogTrigger render={<Button variant="primary" />}>Continue</DialogTrigger>
          <DialogContent size="sm" backdrop="always">
            <DialogHeader>
              <DialogTitle>One more question</DialogTitle>
              <DialogDescription>A dialog inside a dialog.</DialogDescription>
            </DialogHeader>
            <DialogFooter align="between">
              <Tooltip content="Nothing is lost">
                <Button variant="ghost">Why?</Button>
              </Tooltip>
              <DialogClose render={<Button variant="primary" />}>Done</DialogClose>
            </DialogFooter>
          </DialogContent>
        </Dialog>
      </DialogFooter>
    </>
  )
}

export function DialogSamples() {
  return (
    <>
      <Samples name="Dialogs">
        {dialogs.map(({ name, options }) => (
          <Dialog key={name}>
            <DialogTrigger render={<Button variant="outline" />}>{name}</DialogTrigger>
            <DialogContent {...options}>
              <Contents />
            </DialogContent>
          </Dialog>
        ))}
        <AlertDialog>
          <AlertDialogTrigger render={<Button variant="danger" />}>Delete agent</AlertDialogTrigger>
          <AlertDialogContent>
            <AlertDialogHeader>
              <AlertDialogTitle>Delete Ledger?</AlertDialogTitle>
              <AlertDialogDescription>Its conversations go with it. Audit history is kept.</AlertDialogDescription>
            </AlertDialogHeader>
            <AlertDialogFooter>
              <AlertDialogClose render={<Button variant="ghost" />}>Keep agent</AlertDialogClose>
              <AlertDialogClose render={<Button variant="danger" />}>Delete agent</AlertDialogClose>
            </AlertDialogFooter>
          </AlertDialogContent>
        </AlertDialog>
      </Samples>
      <Samples name="Sheets">
        {sides.flatMap((side) =>
          (['sections', 'inset'] as const).map((layout) => (
            <Sheet key={`${side}-${layout}`}>
              <SheetTrigger render={<Button variant="outline" />}>
                {side}, {layout}
              </SheetTrigger>
              <SheetContent side={side} layout={layout}>
                <Contents bodyClassName={layout === 'inset' ? 'px-4' : undefined} />
              </SheetContent>
            </Sheet>
          )),
        )}
      </Samples>
    </>
  )
}
