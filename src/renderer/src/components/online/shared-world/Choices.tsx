interface Props {
  readonly title: string;
  /** Each with the name of its button in front. */
  readonly choices: readonly (readonly [name: string, meaning: string])[];
}

/** What each button of a question would do. */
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
