/** The brand's colour, the same in every theme. */
export const brandAccentClasses = {
  bg: 'bg-[#f1f93c]',
  text: 'text-[#f1f93c]',
  border: 'border-[#f1f93c]',
  fg: 'text-[oklch(0.15_0_0)]',
}

export const amberPillClasses =
  'inline-flex items-center gap-1 rounded-full bg-[#f59e0b]/12 px-2 py-0.5 text-ui-sm font-medium text-[#a34a07] dark:text-[#fbbf24]'
