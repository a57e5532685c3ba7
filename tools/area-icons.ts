/** Writes `server/domain/icons.json`, the icons an area can have, with the words they are found by. */
import { writeFileSync } from "node:fs";
import tags from "lucide-static/tags.json" with { type: "json" };

const GROUPS = {
  Work: `
    briefcase briefcase-business building factory landmark store handshake presentation chart-line
    chart-column chart-pie trending-up target clipboard-list clipboard-check list-todo square-check-big
    kanban file-text folder folder-open archive inbox mail send calendar calendar-days calendar-check
    clock timer alarm-clock hourglass award crown scale gavel stamp id-card
  `,
  Tech: `
    code code-xml terminal braces bug git-branch git-merge git-pull-request cpu database server cloud
    cloud-cog laptop monitor smartphone tablet keyboard mouse wifi globe network shield shield-check
    lock key-round fingerprint-pattern bot sparkles wand-sparkles rocket satellite radar layers
    layout-dashboard blocks puzzle component box package boxes hard-drive cable plug battery zap power
    settings wrench hammer cog workflow webhook qr-code
  `,
  People: `
    user users user-round contact baby heart-handshake hand-heart face-slightly-smiling message-circle
    message-square messages-square phone video mic megaphone bell at-sign share-2 rss party-popper
    person-standing accessibility
  `,
  Learning: `
    graduation-cap school book book-open book-bookmark library notebook notebook-pen pencil pen-tool
    highlighter languages brain lightbulb microscope flask-conical atom dna telescope calculator sigma
    ruler earth map compass glasses scroll-text
  `,
  Health: `
    heart heart-pulse activity stethoscope pill syringe hospital cross dumbbell bike footprints apple
    salad bed eye brain-circuit thermometer bandage droplet face-grinning
  `,
  Home: `
    house sofa armchair lamp bath shower-head key door-open bed-double sprout flower flower-2 trees
    tree-pine tree-deciduous shopping-cart shopping-bag shirt scissors washing-machine dog cat paw-print
    fish bird rabbit turtle gift cake calendar-heart paint-roller trash recycle
  `,
  Food: `
    utensils utensils-crossed chef-hat cooking-pot soup coffee cup-soda wine beer martini pizza sandwich
    croissant ice-cream-cone cookie egg cherry grape banana citrus carrot popcorn candy milk
  `,
  Travel: `
    plane plane-takeoff car car-taxi-front bus train-front tram-front ship sailboat anchor map-pin
    navigation route signpost tent caravan mountain mountain-snow tree-palm luggage ticket hotel fuel
  `,
  Nature: `
    sun moon cloud-sun cloud-rain snowflake umbrella flame waves-horizontal wind rainbow sunrise sunset
    star sparkle leaf clover feather shell
  `,
  Money: `
    wallet piggy-bank coins banknote credit-card receipt badge-dollar-sign dollar-sign euro percent tag
    tags gem chart-candlestick bitcoin hand-coins vault chart-no-axes-combined
  `,
  Media: `
    palette brush paintbrush music music-2 headphones guitar piano camera image film clapperboard tv
    radio mic-vocal gamepad-2 dices drama book-audio disc-3 speaker projector aperture
  `,
  Sports: `
    trophy medal volleyball goal joystick flag swords sword dice-5 spade timer-reset
  `,
  Symbols: `
    bookmark circle square triangle hexagon diamond octagon pentagon infinity hash asterisk check
    circle-check badge sun-moon moon-star orbit circle-dot shapes
  `,
};

const groups = Object.entries(GROUPS).map(([name, list]) => {
  const ids = list.trim().split(/\s+/);
  return [name, Object.fromEntries(ids.map((id) => [id, wordsOf(id)]))];
});
const file = new URL("../server/domain/icons.json", import.meta.url);
writeFileSync(file, `${JSON.stringify(Object.fromEntries(groups), null, 2)}\n`);

function wordsOf(id: string): string {
  const published = (tags as Record<string, string[]>)[id] ?? [];
  const words = [id.replace(/-\d+$/, "").replaceAll("-", " "), ...published]
    .join(" ")
    .toLowerCase()
    .split(/\s+/);
  return [...new Set(words)].join(" ").slice(0, 160);
}
