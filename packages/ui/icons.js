// One family of line icons on a grid of 24, and the Tavro mark. Stroke and size come from `.icon` in tavro.css.

import { el } from "./dom.js";

const SVG = "http://www.w3.org/2000/svg";

const circle = (x, y, r) => `M${x - r} ${y}a${r} ${r} 0 1 0 ${2 * r} 0a${r} ${r} 0 1 0 ${-2 * r} 0`;
const dot = (x, y) => circle(x, y, 0.4);

function box(x, y, width, height, r = 2) {
    const corner = (dx, dy) => `a${r} ${r} 0 0 1 ${dx * r} ${dy * r}`;
    const [across, down] = [width - 2 * r, height - 2 * r];
    return `M${x + r} ${y}h${across}${corner(1, 1)}v${down}${corner(-1, 1)}` +
        `h${-across}${corner(-1, -1)}v${-down}${corner(1, -1)}z`;
}

const RING = circle(12, 12, 9);
const LENS = [circle(10.5, 10.5, 6.5), "m15.5 15.5 4.5 4.5"];
const SHIELD = "M12 3 4.5 6v5.5c0 4.4 3 7.9 7.5 9.5 4.5-1.6 7.5-5.1 7.5-9.5V6z";

// Each icon is a list of paths.
const ICONS = {
    "activity": ["M3 12h4l3-7.5 4 15 3-7.5h4"],
    "agent": [box(4, 8, 16, 12, 3), "M12 8V5", circle(12, 4, 1), "M9 13v2M15 13v2"],
    "alert": ["M10.3 4.5 2.9 17.5a2 2 0 0 0 1.7 3h14.8a2 2 0 0 0 1.7-3l-7.4-13a2 2 0 0 0-3.4 0z", "M12 9.5v4",
        dot(12, 17)],
    "archive": [box(3, 4, 18, 5, 1.5), "M5 9v9a2 2 0 0 0 2 2h10a2 2 0 0 0 2-2V9M10 13h4"],
    "browser": [box(3, 4, 18, 16), "M3 9h18", dot(6.5, 6.5), dot(9.5, 6.5)],
    "check": ["m5 12.5 4.5 4.5L19 7.5"],
    "check-circle": [RING, "m8 12.5 2.8 2.8L16 9.5"],
    "chevron-down": ["m6 9 6 6 6-6"],
    "chevrons": ["m8 9 4-4 4 4M8 15l4 4 4-4"],
    "clock": [RING, "M12 7v5l3 2"],
    "close": ["M6 6l12 12M18 6 6 18"],
    "cloud": ["M7 18.5a4.5 4.5 0 0 1-.6-8.96 5.75 5.75 0 0 1 11.2 0A4.5 4.5 0 0 1 17 18.5z"],
    "code": ["m8 7.5-4.5 4.5L8 16.5M16 7.5l4.5 4.5-4.5 4.5M13.3 5.5l-2.6 13"],
    "copy": [box(9, 9, 11, 11), "M5 15a1.5 1.5 0 0 1-1-1.4V6a2 2 0 0 1 2-2h7.6A1.5 1.5 0 0 1 15 5"],
    "database": ["M4.5 6a7.5 3 0 1 0 15 0 7.5 3 0 1 0-15 0v12a7.5 3 0 0 0 15 0V6M4.5 12a7.5 3 0 0 0 15 0"],
    "external": ["M7 17 17 7M8.5 7H17v8.5"],
    "eye": ["M2.5 12S6 5.5 12 5.5s9.5 6.5 9.5 6.5-3.5 6.5-9.5 6.5S2.5 12 2.5 12z", circle(12, 12, 2.75)],
    "fingerprint": ["M5 7.5a8.5 8.5 0 0 1 15.5 4.5v1.5M3.5 12v3", "M6.5 18.5c.5-2 .7-4 .7-6.5a4.8 4.8 0 0 1 9.6 0",
        "M16.8 15c-.1 2-.4 3.6-.9 5M12 11.5c0 4-.4 7-1.5 9.5"],
    "folder": ["M3 7a2 2 0 0 1 2-2h4l2 2.5h8a2 2 0 0 1 2 2V17a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2z"],
    "globe": [RING, "M3 12h18M12 3c-5 5-5 13 0 18 5-5 5-13 0-18"],
    "home": ["M4 10.5 12 4l8 6.5V19a1 1 0 0 1-1 1h-4.5v-6h-5v6H5a1 1 0 0 1-1-1z"],
    "info": [RING, "M12 11.5V16", dot(12, 8)],
    "key": [circle(8, 15.5, 4.5), "M11.3 12.2 20 3.5M16.5 7l3 3"],
    "laptop": [box(4.5, 5, 15, 11, 1.5), "M2.5 19h19"],
    "layers": ["M12 3.5 3 8l9 4.5L21 8zM3 12l9 4.5 9-4.5M3 16l9 4.5 9-4.5"],
    "lock": [box(5, 10.5, 14, 10), "M8 10.5v-3a4 4 0 0 1 8 0v3"],
    "message": ["M6 4.5h12a2.5 2.5 0 0 1 2.5 2.5v7a2.5 2.5 0 0 1-2.5 2.5h-6l-4.5 4v-4H6A2.5 2.5 0 0 1 3.5 14V7" +
        "A2.5 2.5 0 0 1 6 4.5z"],
    "more-vertical": [circle(12, 5.5, 0.8), circle(12, 12, 0.8), circle(12, 18.5, 0.8)],
    "overview": [box(4, 4, 6.5, 9, 1.5), box(13.5, 4, 6.5, 4, 1.5), box(4, 16, 6.5, 4, 1.5),
        box(13.5, 11, 6.5, 9, 1.5)],
    "pencil": ["m4.5 19.5 1-4.2L16.2 4.6a2.2 2.2 0 0 1 3.2 3.2L8.7 18.5zM14.3 6.5l3.2 3.2"],
    "person": [circle(12, 8, 3.75), "M5 20a7 6 0 0 1 14 0"],
    "plug": ["M9 3v4.5M15 3v4.5M6 7.5h12V11a6 6 0 0 1-12 0zM12 17v4"],
    "plus": ["M12 5v14M5 12h14"],
    "puzzle": ["M5 7h4.2a2.6 2.6 0 1 1 3.6 0H17v4.2a2.6 2.6 0 1 1 0 3.6V19H5v-4.2a2.6 2.6 0 1 0 0-3.6z"],
    "refresh": ["M19.5 9.5a8 8 0 0 0-14.7-1M4.5 14.5a8 8 0 0 0 14.7 1M20 4.5v5h-5M4 19.5v-5h5"],
    "search": LENS,
    "search-plus": [...LENS, "M10.5 8v5M8 10.5h5"],
    "server": [box(3.5, 4, 17, 7), box(3.5, 13, 17, 7), dot(7.5, 7.5), dot(7.5, 16.5)],
    "settings": ["M4 7h9M18 7h2M4 17h2M11 17h9", circle(15.5, 7, 2.5), circle(8.5, 17, 2.5)],
    "shield-check": [SHIELD, "m9 12 2.2 2.2L15.2 10"],
    "sign-out": ["M10 4H6a2 2 0 0 0-2 2v12a2 2 0 0 0 2 2h4M10 12h10M16 8l4 4-4 4"],
    "sparkle": ["M12 3.5c.8 5 3.5 7.7 8.5 8.5-5 .8-7.7 3.5-8.5 8.5-.8-5-3.5-7.7-8.5-8.5 5-.8 7.7-3.5 8.5-8.5z"],
    "swap": ["M4 8h15M15 4l4 4-4 4M20 16H5M9 12l-4 4 4 4"],
    "table": [box(3.5, 4.5, 17, 15), "M3.5 9.5h17M3.5 14.5h17M9.5 9.5v10"],
    "tavro": ["M4.5 5.5c0 3.5 2.5 5 7.5 5s7.5-1.5 7.5-5M12 10.5V19"],
    "team": [circle(9, 8.5, 3.25), "M3 19.5a6 5 0 0 1 12 0M15.5 5.5a3.25 3.25 0 0 1 0 6M18 15c1.9.9 3 2.5 3 4.5"],
    "trash": ["M4.5 7h15M9.5 7V4.5h5V7M6.5 7l.7 11.5A1.6 1.6 0 0 0 8.8 20h6.4a1.6 1.6 0 0 0 1.6-1.5L17.5 7"],
    "upload": ["M12 15V4M7.5 8.5 12 4l4.5 4.5M4 16v2a2 2 0 0 0 2 2h12a2 2 0 0 0 2-2v-2"],
};

function svgElement(tag, attributes) {
    const element = document.createElementNS(SVG, tag);
    for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, value);
    return element;
}

// Icons are decoration: the control that holds one needs a name of its own.
export function icon(name) {
    const svg = svgElement("svg", { "class": "icon", "viewBox": "0 0 24 24", "aria-hidden": "true" });
    svg.append(...ICONS[name].map((d) => svgElement("path", { d })));
    return svg;
}

// Stands in an icon's place while something is under way.
export function spinner() {
    return el("span", { "class": "spinner", "aria-hidden": true });
}

// The logo tile. Its size is the custom property --mark-size.
export function mark() {
    return el("span", { class: "mark" }, icon("tavro"));
}
