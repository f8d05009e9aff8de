/*
 * Shows the tasks with a form to add one, a checkbox and a delete button for each, and filters.
 * The tasks and their changes belong to useTodos, while this component holds just the typed text
 * and the chosen filter. What is shown and how many are open is worked out again at each render,
 * so neither can lag behind the tasks.
 */
import { type FormEvent, useState } from "react";
import { type Todo, useTodos } from "./todos.ts";

/**
 * The keys serve as button labels and as values of the filter state, and the buttons follow their
 * order. A new entry here is enough for a new filter.
 */
const filters = {
  All: () => true,
  Open: (todo: Todo) => !todo.done,
  Done: (todo: Todo) => todo.done,
};
type Filter = keyof typeof filters;

export function App() {
  const { todos, add, toggle, remove, clearDone } = useTodos();
  const [text, setText] = useState("");
  const [filter, setFilter] = useState<Filter>("All");
  const shown = todos.filter(filters[filter]);
  // Counted over all tasks, whatever the filter. With three tasks of which one is done it is 2, so
  // the heading says "2 to go", and as 2 is less than 3 the "Clear done" button appears.
  const open = todos.filter(filters.Open).length;

  function submit(event: FormEvent) {
    event.preventDefault();
    if (!text.trim()) return;
    add(text.trim());
    setText("");
  }

  return (
    <main>
      <header>
        <h1>Todos</h1>
        <p>{open === 0 ? "All done" : `${open} to go`}</p>
      </header>

      <form onSubmit={submit}>
        <input
          aria-label="New task"
          placeholder="What needs doing?"
          value={text}
          onChange={(event) => setText(event.target.value)}
        />
        <button type="submit" disabled={!text.trim()}>
          Add
        </button>
      </form>

      <ul>
        {shown.map((todo) => (
          <li key={todo.id}>
            <label>
              <input type="checkbox" checked={todo.done} onChange={() => toggle(todo.id)} />
              <span>{todo.text}</span>
            </label>
            <button type="button" aria-label={`Delete “${todo.text}”`} onClick={() => remove(todo.id)}>
              ×
            </button>
          </li>
        ))}
      </ul>
      {shown.length === 0 && <p className="empty">Nothing here.</p>}

      <footer>
        {(Object.keys(filters) as Filter[]).map((name) => (
          <button key={name} type="button" aria-pressed={name === filter} onClick={() => setFilter(name)}>
            {name}
          </button>
        ))}
        {open < todos.length && (
          <button type="button" className="clear" onClick={clearDone}>
            Clear done
          </button>
        )}
      </footer>
    </main>
  );
}
