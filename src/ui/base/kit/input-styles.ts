const shell =
  'w-full rounded-md border border-line-control bg-field text-ui-md text-fg transition-[color,background-color,border-color,box-shadow] duration-hover ease-ui-out motion-reduce:transition-none pointer-coarse:text-ui-field'

/** What all text entry shares, whether it is one line, many, or a group of parts in one frame. */
export const inputStyles = {
  shell,
  base: `${shell} hover:border-fg-subtle focus-visible:border-transparent disabled:border-line-strong aria-invalid:border-tone-danger`,
  soft: `${shell} rounded-lg outline-none duration-150 focus-visible:border-transparent focus-visible:ring-2 focus-visible:ring-focus-input disabled:bg-line-strong/50 dark:disabled:bg-line-strong/80 aria-invalid:not-focus-visible:border-tone-danger aria-invalid:not-focus-visible:ring-2 aria-invalid:not-focus-visible:ring-tone-danger/20 dark:aria-invalid:not-focus-visible:border-tone-danger/50 dark:aria-invalid:not-focus-visible:ring-tone-danger/40`,
  focus:
    'outline-none focus-visible:outline-2 focus-visible:outline-solid focus-visible:-outline-offset-2 focus-visible:outline-focus-input aria-invalid:outline-tone-danger',
}
