import {
  AppRouterContext,
  type AppRouterInstance,
} from "next/dist/shared/lib/app-router-context.shared-runtime";
import { type ReactNode, useState } from "react";
import { createRoot } from "react-dom/client";
import { deviceOf } from "../../server/domain/records.testing.ts";
import { ExecutionProvider } from "../../ui/sessions/execution.tsx";
import { RequestStatus } from "../../ui/sessions/request-chip.tsx";
import { ConfirmDialog, Dialog } from "../../ui/shell/dialog.tsx";
import { publishLaunchState } from "../../ui/shell/live-state.ts";
import { Picker } from "../../ui/shell/picker.tsx";
import { Popover, PopoverItem, usePopover } from "../../ui/shell/popover.tsx";
import { SinglePresses } from "../../ui/shell/presses.ts";
import { ThemeSelector, ThemeSync, ThemeToggle } from "../../ui/shell/theme.tsx";
import { Button, Menu, Toaster, toast } from "../../ui/shell/ui.tsx";
import { DateField } from "../../ui/tasks/date-picker.tsx";
import { ReportPage } from "./report.tsx";
import "../../ui/shell/theme.css";

const computers = ["Atlas", "Borealis", "Cassini", "Dione"].map((label) => ({
  value: label.toLowerCase(),
  label,
}));

const atlas = [deviceOf("atlas")];

/** There is no data to read again. */
const router = { refresh: () => {} } as AppRouterInstance;

/** Hears what React hands on from the things that float over the page. */
function Row({ children }: { children: ReactNode }) {
  const pressed = () => toast("The row was pressed");
  return <div {...{ onClick: pressed, onKeyDown: pressed, onPointerDown: pressed }}>{children}</div>;
}

function Page() {
  const display = usePopover();
  const [asked, setAsked] = useState<"" | "once" | "by word">("");
  const [adding, setAdding] = useState(false);
  const [one, setOne] = useState<string[]>([]);
  const [needs, setNeeds] = useState(["atlas"]);
  const [dates, setDates] = useState<(string | null)[]>([]);
  return (
    <main style={{ height: 600, overflow: "auto" }}>
      <div style={{ height: 900 }}>
        <Button {...display.trigger}>Display</Button>
        <Row>
          {display.anchor && (
            <Popover anchor={display.anchor} onClose={display.close}>
              <Picker label="Computer" values={one} options={computers} onChange={setOne} />
              <PopoverItem
                onClick={() => {
                  display.close();
                  setAsked("once");
                }}
              >
                Delete…
              </PopoverItem>
            </Popover>
          )}
        </Row>
        <Button onClick={() => setAsked("by word")}>Start over</Button>
        <Button onClick={() => setAdding(true)}>New task</Button>
        <Picker
          label="Needs"
          values={needs}
          options={computers}
          multiple
          deferred
          max={2}
          custom={(typed) => typed}
          onChange={(values) => {
            setNeeds(values);
            toast(`Needs ${values.join(", ")}`);
          }}
        />
        {/* As while a choice is being saved: the field doesn't get it back. */}
        <DateField
          value="2030-03-31"
          onChange={(date) => setDates([...dates, date])}
          trigger={<Button>Due date</Button>}
        />
        <p id="dates">{dates.join(", ")}</p>
        <Button style={{ marginTop: 300 }} onClick={() => toast("Under the dialog")}>
          Under
        </Button>
      </div>
      {adding && (
        <Dialog label="New task" width={400} onClose={() => setAdding(false)}>
          <input aria-label="Title" autoFocus />
          <Menu
            trigger={<Button>Project</Button>}
            items={[
              { value: "Planner", label: "Planner" },
              { value: "Garden", label: "Garden" },
            ]}
            onSelect={toast}
          />
          <Button onClick={() => setAdding(false)}>Create</Button>
        </Dialog>
      )}
      {asked && (
        <ConfirmDialog
          title="Delete everything?"
          confirmLabel="Delete"
          typed={asked === "by word" ? "Delete" : undefined}
          onCancel={() => setAsked("")}
          onConfirm={() => {
            toast("Deleted");
            setAsked("");
          }}
        >
          It can't be brought back.
        </ConfirmDialog>
      )}
      <AppRouterContext value={router}>
        <ExecutionProvider
          devices={atlas}
          hereId={null}
          desktop={false}
          folders={null}
          off={[]}
          isElsewhere={false}
          readAt={Date.now()}
        >
          <RequestStatus match={({ taskId }) => taskId === 7} />
        </ExecutionProvider>
      </AppRouterContext>
      <ThemeSelector />
      <ThemeToggle />
      <ThemeSync />
      <SinglePresses />
      <Toaster />
    </main>
  );
}

Object.assign(window, { publishLaunchState });
document.documentElement.dataset.theme = "dark";
createRoot(document.querySelector("#page")!).render(
  location.search === "?report" ? (
    <>
      <ReportPage />
      <Toaster />
    </>
  ) : (
    <Page />
  ),
);
