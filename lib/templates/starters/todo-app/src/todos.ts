/*
 * Keeps the tasks in React state and mirrors them to localStorage. The stored list is read once,
 * for the first render; later changes build a new array, which makes the effect write the whole
 * list back.
 */
import { useEffect, useState } from "react";

export type Todo = { id: string; text: string; done: boolean };

const KEY = "todos";

const first: Todo[] = [
  { id: "welcome", text: "Tick me off", done: false },
  { id: "ask", text: "Ask for a change to this app", done: false },
];

/** The tasks, kept in this browser. */
export function useTodos() {
  const [todos, setTodos] = useState(load);
  useEffect(() => localStorage.setItem(KEY, JSON.stringify(todos)), [todos]);

  return {
    todos,
    add: (text: string) => setTodos((all) => [...all, { id: crypto.randomUUID(), text, done: false }]),
    toggle: (id: string) =>
      setTodos((all) => all.map((todo) => (todo.id === id ? { ...todo, done: !todo.done } : todo))),
    remove: (id: string) => setTodos((all) => all.filter((todo) => todo.id !== id)),
    clearDone: () => setTodos((all) => all.filter((todo) => !todo.done)),
  };
}

function load(): Todo[] {
  try {
    // With nothing stored, "null" parses to null and the starting tasks are used. A stored empty
    // list is an array, so it stays empty.
    const stored: unknown = JSON.parse(localStorage.getItem(KEY) ?? "null");
    return Array.isArray(stored) ? stored : first;
  } catch {
    return first;
  }
}
