import { useEffect, useRef, useState } from 'react';

interface Question {
  readonly name: string;
  readonly answer: (wantsTo: boolean) => void;
}

/**
 * Asks whether to download files in a browser window, one question after the other. When the dialog or its
 * screen is closed, the answer is no.
 */
export function useBrowserQuestion(canAsk: boolean) {
  const [questions, setQuestions] = useState<readonly Question[]>([]);
  const isAsking = useRef(canAsk);
  isAsking.current = canAsk;
  const open = useRef(questions);
  open.current = questions;

  useEffect(() => {
    if (canAsk) return;
    for (const { answer } of questions) answer(false);
    if (questions.length > 0) setQuestions([]);
  }, [canAsk, questions]);
  useEffect(
    () => () => {
      isAsking.current = false;
      for (const { answer } of open.current) answer(false);
    },
    [],
  );

  const ask = (name: string): Promise<boolean> =>
    isAsking.current
      ? new Promise((answer) => setQuestions((others) => [...others, { name, answer }]))
      : Promise.resolve(false);
  const [asked] = questions;
  const answer = (wantsTo: boolean) => {
    asked?.answer(wantsTo);
    setQuestions((others) => others.slice(1));
  };
  return { ask, asked: asked?.name, answer };
}
