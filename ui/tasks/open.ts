import type { EventOccurrence } from "../../server/domain/types.ts";
import { type AddDefaults, send } from "../shell/events.ts";

/** Opens quick add with these values and no others: an empty record sets none, whatever the page is. */
export const openAdd = (defaults: AddDefaults = {}) => send("ombrisk:new", defaults);

/** Opens the editor on an activity as it falls on one day. */
export const openActivity = (occurrence: EventOccurrence) => send("ombrisk:activity", occurrence);
