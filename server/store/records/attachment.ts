import { nowStamp } from "../../domain/dates.ts";
import { cut } from "../../domain/text.ts";
import type { Attachment, StoredImage } from "../../domain/types.ts";
import type { AttachmentInput } from "../contract.ts";
import type { Columns, Table } from "./table.ts";

/** The image's file isn't in the record: only the computer that holds it knows what to do with its name. */
export const ATTACHMENTS: Table<Attachment> = {
  name: "attachments",
  columns: {
    id: "id",
    taskId: "task_id",
    sessionId: "session_id",
    reportId: "report_id",
    mime: "mime",
    bytes: "bytes",
    width: "width",
    height: "height",
    caption: "caption",
    createdAt: "created_at",
  },
  forms: {},
};

export const newAttachment = (image: StoredImage, input: AttachmentInput): Columns => ({
  id: image.id,
  file: image.file,
  mime: image.mime,
  bytes: image.bytes,
  width: image.width,
  height: image.height,
  task_id: input.taskId,
  session_id: input.sessionId ?? null,
  report_id: input.reportId ?? null,
  caption: cut(input.caption?.trim() ?? "", 500),
  created_at: nowStamp(),
});
