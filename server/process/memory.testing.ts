import { giveBackMemory } from "./memory.ts";

// Works for a moment, then rests and tells every now and then how much memory is taken, in megabytes.
giveBackMemory(500);
let work: object[] = [];
for (let n = 0; n < 4_000_000; n++) work.push({ n });
work = [];
setInterval(() => console.log(Math.round(process.memoryUsage.rss() / 2 ** 20)), 250);
