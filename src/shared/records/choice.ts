import { areDistinct, anyText, idText, text, z } from '../schema.ts'
import { parseWebAddress } from '../web-address.ts'
import { chosenInOrder } from './chosen-in-order.ts'

export const choicePayload = z.object({
  multiple: z.boolean(),
  submit_label: text(40),
  options: z
    .array(
      z.strictObject({
        value: idText(100),
        label: text(80),
        description: anyText(300).optional(),
        recommended: z.boolean().optional(),
      }),
    )
    .min(2)
    .max(12)
    .refine((options) => areDistinct(options.map(({ value }) => value)))
    .refine((options) => options.filter(({ recommended }) => recommended).length <= 1),
})
export type ChoicePayload = z.infer<typeof choicePayload>

/** Where the options were read. */
export const choiceSource = z.strictObject({
  tool: text(40),
  path: anyText(200),
  url: z.custom<string>(
    (value) => typeof value === 'string' && value.length <= 2048 && parseWebAddress(value)?.protocol === 'https:',
  ),
})

/** The chosen values in the order of the options, or null when the answer is not allowed. */
export function choiceSelection(chosen: unknown, payload: ChoicePayload, confirmed: boolean): string[] | null {
  const values = chosenInOrder(
    chosen,
    payload.options.map(({ value }) => value),
  )
  if (!values) return null
  if (!confirmed) return values.length === 0 ? values : null
  return values.length === 1 || (values.length > 1 && payload.multiple) ? values : null
}
