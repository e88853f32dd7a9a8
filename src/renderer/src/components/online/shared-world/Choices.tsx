interface Props {
  readonly title: string;
  /** The name of each button with its explanation. */
  readonly choices: readonly (readonly [name: string, meaning: string])[];
}

/** Explains the buttons of a question. */
export function Choices({ title, choices }: Props) {
  return (
    <div className="flex flex-col gap-2">
      <p>{title}</p>
      <ul className="flex list-disc flex-col gap-1.5 pl-5 text-muted marker:text-faint">
        {choices.map(([name, meaning]) => (
          <li key={name}>
            <strong className="font-medium text-text">{name}</strong> {meaning}
          </li>
        ))}
      </ul>
    </div>
  );
}
