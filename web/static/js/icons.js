// The icon set: ICONS.name is an SVG, drawn with the current text colour and hidden from screen readers.
// Markup may ask for one with data-icon="name"; fillIcons puts it there.

const ICON_SHAPES = {
    // name: [size in pixels, shapes in a square of 24]
    check: [16, '<path d="M5 12.5l4.5 4.5L19 7.5"/>'],
    x: [16, '<path d="M6 6l12 12M18 6L6 18"/>'],
    warning: [16, '<path d="M12 4L2.8 19.5h18.4z"/><path d="M12 10v4.5M12 17.2v.1"/>'],
    info: [16, '<circle cx="12" cy="12" r="9"/><path d="M12 11v5.5M12 7.6v.1"/>'],
    xCircle: [16, '<circle cx="12" cy="12" r="9"/><path d="M9 9l6 6M15 9l-6 6"/>'],
    play: [16, '<path d="M7 4.5v15l12-7.5z" fill="currentColor"/>'],
    pause: [16, '<path d="M8 5v14M16 5v14" stroke-width="3.5"/>'],
    stop: [16, '<rect x="6" y="6" width="12" height="12" rx="2" fill="currentColor"/>'],
    volume: [16, '<path d="M4 9.5v5h3.5L12 18.5v-13L7.5 9.5z"/><path d="M15.5 9a4.2 4.2 0 0 1 0 6M18 6.5a7.8 7.8 0 0 1 0 11"/>'],
    hourglass: [16, '<path d="M6 3.5h12M6 20.5h12M7.5 3.5c0 5 9 6 9 17M16.5 3.5c0 5-9 6-9 17"/>'],
    gear: [16, '<circle cx="12" cy="12" r="3.2"/><circle cx="12" cy="12" r="6.8"/><path d="M12 2.5v2.7M12 18.8v2.7M2.5 12h2.7M18.8 12h2.7M5.3 5.3l1.9 1.9M16.8 16.8l1.9 1.9M18.7 5.3l-1.9 1.9M7.2 16.8l-1.9 1.9"/>'],
    mic: [16, '<rect x="9" y="3" width="6" height="11" rx="3"/><path d="M5.5 11.5a6.5 6.5 0 0 0 13 0M12 18v3M8.5 21h7"/>'],
    sparkle: [16, '<path d="M11 4l1.9 5.1L18 11l-5.1 1.9L11 18l-1.9-5.1L4 11l5.1-1.9z"/><path d="M19 3v4M17 5h4M19 17v3M17.5 18.5h3"/>'],
    bug: [16, '<rect x="8" y="8" width="8" height="11.5" rx="4"/><path d="M9 8a3 3 0 0 1 6 0M4 6.5L8 10M20 6.5L16 10M3.5 14H8M16 14h4.5M4.5 20.5L8.5 17M19.5 20.5l-4-3.5"/>'],
    lightbulb: [16, '<path d="M9 17c0-2.5-3-3.5-3-7.5a6 6 0 0 1 12 0c0 4-3 5-3 7.5z"/><path d="M9.5 20.5h5"/>'],
    paperclip: [16, '<path d="M19.5 11.5l-7.8 7.8a4.7 4.7 0 0 1-6.7-6.7l8.3-8.2a3.1 3.1 0 0 1 4.4 4.4l-8 8a1.5 1.5 0 0 1-2.2-2.2l7-7"/>'],
    folder: [16, '<path d="M3 7.5v10a1.5 1.5 0 0 0 1.5 1.5h15a1.5 1.5 0 0 0 1.5-1.5V9a1.5 1.5 0 0 0-1.5-1.5H12L10 5H4.5A1.5 1.5 0 0 0 3 6.5z"/>'],
    video: [16, '<rect x="2.5" y="6" width="13" height="12" rx="2"/><path d="M15.5 10.5l6-3.5v10l-6-3.5"/>'],
    doc: [16, '<path d="M6 3h8l5 5v13H6z"/><path d="M14 3v5h5M9 13h7M9 16.5h7"/>'],
    eye: [16, '<path d="M2 12c2.5-4.5 6-6.5 10-6.5S19.5 7.5 22 12c-2.5 4.5-6 6.5-10 6.5S4.5 16.5 2 12z"/><circle cx="12" cy="12" r="3"/>'],
    eyeOff: [16, '<path d="M9.5 5.8A10 10 0 0 1 12 5.5c4 0 7.5 2 10 6.5-.8 1.5-1.8 2.7-2.9 3.7M6 7.3C4.4 8.4 3.1 10 2 12c2.5 4.5 6 6.5 10 6.5 1.7 0 3.2-.3 4.6-1M4 3.5l16 17M10 10a3 3 0 0 0 4 4.2"/>'],
    key: [16, '<circle cx="8" cy="15.5" r="4.5"/><path d="M11.3 12.3L20 3.5M16.5 7l3 3M13.5 10l2 2"/>'],
    music: [16, '<circle cx="7" cy="17.5" r="3"/><circle cx="17" cy="15.5" r="3"/><path d="M10 17.5V6l10-2v11.5"/>'],
    camera: [16, '<path d="M3 8.5A1.5 1.5 0 0 1 4.5 7H8l1.5-2.5h5L16 7h3.5A1.5 1.5 0 0 1 21 8.5v9a1.5 1.5 0 0 1-1.5 1.5h-15A1.5 1.5 0 0 1 3 17.5z"/><circle cx="12" cy="13" r="3.5"/>'],
    lock: [16, '<rect x="5" y="10.5" width="14" height="10" rx="2"/><path d="M8 10.5V8a4 4 0 0 1 8 0v2.5M12 14.5v2"/>'],
    refresh: [16, '<path d="M20 12a8 8 0 1 1-2.5-5.8L20 8.5M20 3.5v5h-5"/>'],
    question: [16, '<circle cx="12" cy="12" r="9"/><path d="M9.5 9.5a2.5 2.5 0 1 1 3.7 2.2c-.8.5-1.2 1-1.2 2M12 16.8v.1"/>'],
    chat: [16, '<path d="M4 5h16v11.5h-9L7 20v-3.5H4z"/><path d="M8 9.3h8M8 12.5h5"/>'],
    memo: [16, '<path d="M5 3.5h14v10.5l-6 6.5H5z"/><path d="M13 20.5V14h6M8.5 8h7M8.5 11.5h4"/>'],
    clock: [16, '<circle cx="12" cy="12" r="9"/><path d="M12 7v5.3l3.5 2"/>'],
    mail: [16, '<rect x="3" y="5.5" width="18" height="13" rx="2"/><path d="M3.5 7l8.5 6.5L20.5 7"/>'],
    search: [16, '<circle cx="10.5" cy="10.5" r="6.5"/><path d="M15.5 15.5L21 21"/>'],
    image: [16, '<rect x="3" y="4.5" width="18" height="15" rx="2"/><circle cx="8.5" cy="9.5" r="1.7"/><path d="M4 18l5.5-5 3.5 3 3-3.5 4.5 5"/>'],
    subtitles: [16, '<rect x="3" y="5" width="18" height="14" rx="2"/><path d="M6.5 12h4M13 12h4.5M6.5 15.5h7M16 15.5h1.5"/>'],
    download: [16, '<path d="M12 3.5v12M7 11l5 5 5-5M4 20.5h16"/>'],
    file: [16, '<path d="M6 3h8l5 5v13H6z"/><path d="M14 3v5h5"/>'],
    trash: [16, '<path d="M4 6.5h16M9 6.5V4h6v2.5M6 6.5l1 14h10l1-14M10 10.5v6M14 10.5v6"/>'],
    mergeUp: [16, '<path d="M4 19.5h16M4 15h16M12 11V3.5M8.5 7L12 3.5 15.5 7"/>'],
    splitLine: [16, '<path d="M4 12h3M10.5 12h3M17 12h3M12 8.5v-5M9 6l3-2.5L15 6M12 15.5v5M9 18l3 2.5 3-2.5"/>'],
    textTranslate: [16, '<path d="M3 6h10M8 3.5V6M10.5 6c-.8 4-3.5 7-7 8.5M5.5 8.5c1.2 2.5 3.5 4.5 6 5.5M12 20.5l4.5-10.5L21 20.5M13.5 17h6"/>'],
    plus: [16, '<path d="M12 5v14M5 12h14"/>'],
    brush: [16, '<path d="M20.5 3.5c-5 2-9.5 6-11.5 9.5l2.5 2.5c3.5-2 7-7 9-12z"/><path d="M8 14.5c-2.5 0-3 2-3.3 3.5-.2 1.2-.9 2-1.7 2.5 4 .8 7.5-.5 7.5-3.5"/>'],
    eraser: [16, '<path d="M13.5 4L20 10.5 10.5 20H7l-4-4z"/><path d="M8.5 9l6.5 6.5M10.5 20H21"/>'],
    selection: [16, '<path d="M4 8V4h4M16 4h4v4M20 16v4h-4M8 20H4v-4M11 4h2M11 20h2M4 11v2M20 11v2"/>'],
    undo: [16, '<path d="M8 5L4 9l4 4"/><path d="M4 9h10a5.5 5.5 0 0 1 0 11H8"/>'],
    star: [16, '<path d="M12 3.5l2.6 5.5 6 .8-4.4 4.2 1.1 6L12 17.1 6.7 20l1.1-6L3.4 9.8l6-.8z"/>'],
    spinner: [16, '<path d="M12 3a9 9 0 1 0 9 9"/>'],
    subtitlesOff: [16, '<path d="M8 5h11a2 2 0 0 1 2 2v10c0 .5-.2 1-.5 1.4M16.5 19H5a2 2 0 0 1-2-2V7c0-.9.5-1.6 1.3-1.9M6.5 12h4M6.5 15.5h6M3 3l18 18"/>'],
    edit: [16, '<path d="M4 20l1-4.5L16.5 4 20 7.5 8.5 19z"/><path d="M14 6.5l3.5 3.5"/>'],
    rename: [16, '<path d="M3 17V9h9M3 17h9M16 4h4M18 4v16M16 20h4M21 9v8"/>'],
    pencil: [14, '<path d="M4 20l1-4.5L16.5 4 20 7.5 8.5 19z"/>'],
    chevronDown: [18, '<path d="M6 9.5l6 6 6-6"/>'],
    chevronUp: [18, '<path d="M6 14.5l6-6 6 6"/>'],
    chevronLeft: [18, '<path d="M14.5 6l-6 6 6 6"/>'],
    chevronRight: [18, '<path d="M9.5 6l6 6-6 6"/>'],
    fullscreen: [18, '<path d="M4 9V4h5M15 4h5v5M20 15v5h-5M9 20H4v-5"/>'],
    sliders: [18, '<path d="M4 7h9M17 7h3M4 17h3M11 17h9"/><circle cx="15" cy="7" r="2"/><circle cx="9" cy="17" r="2"/>'],
    sidebarToggle: [22, '<rect x="3" y="4.5" width="18" height="15" rx="2.5"/><path d="M9 4.5v15"/>'],
    folderOpen: [22, '<path d="M3 18V6.5A1.5 1.5 0 0 1 4.5 5H10l2 2.5h6.5A1.5 1.5 0 0 1 20 9v1.5"/><path d="M3 18.5l3-8h16l-3 8z"/>'],
    clipboard: [32, '<rect x="5" y="5" width="14" height="16" rx="2"/><path d="M9 3.5h6V7H9zM8.5 11.5h7M8.5 15.5h5"/>'],
    book: [32, '<path d="M12 6.5C9.5 4.5 6.5 4 3 4v14c3.5 0 6.5.5 9 2.5 2.5-2 5.5-2.5 9-2.5V4c-3.5 0-6.5.5-9 2.5zM12 6.5v14"/>'],
    wrench: [32, '<path d="M20.5 7.5l-3.5 3-3-.5-.5-3 3-3.5a5.5 5.5 0 0 0-7 7L3.5 16.5a2.8 2.8 0 0 0 4 4l6-6a5.5 5.5 0 0 0 7-7z"/>'],
    barChart: [32, '<path d="M3.5 20.5h17M6.5 17v-5M12 17V5M17.5 17V9" stroke-width="2.2"/>'],
    checkCircle: [32, '<circle cx="12" cy="12" r="9"/><path d="M8 12.5l2.8 2.7L16 9.5"/>'],
    mailbox: [32, '<path d="M3 19v-7a4 4 0 0 1 4-4h10a4 4 0 0 1 4 4v7zM7 8a4 4 0 0 1 4 4v7M14.5 8V4h4v2.5h-4M15 13.5h3"/>'],
    warningLg: [40, '<path d="M12 4L2.8 19.5h18.4z"/><path d="M12 10v4.5M12 17.2v.1"/>'],
    dropZone: [0, '<path d="M12 15V4M8 8l4-4 4 4M4 14v5a1.5 1.5 0 0 0 1.5 1.5h13A1.5 1.5 0 0 0 20 19v-5"/>'],
    feedback: [0, '<path d="M4 4.5h16V16h-8.5L7 20v-4H4z"/><path d="M12 7.5v4M12 13.6v.1"/>'],
    emptyState: [0, '<path d="M3.5 13.5L6 5h12l2.5 8.5v5A1.5 1.5 0 0 1 19 20H5a1.5 1.5 0 0 1-1.5-1.5z"/><path d="M3.5 13.5H8.5a3.5 3.5 0 0 0 7 0h5"/>'],
};

const ICONS = {
    aboutLogo: trustedMarkup(
        '<svg width="64" height="64" viewBox="0 0 64 64" aria-hidden="true">' +
        '<rect width="64" height="64" rx="14" fill="#6366f1"/><path d="M24 18v28l24-14z" fill="#fff"/></svg>',
    ),
};
for (const [name, [size, shapes]] of Object.entries(ICON_SHAPES)) {
    const measures = size ? ` width="${size}" height="${size}"` : "";
    ICONS[name] = trustedMarkup(
        `<svg${measures} viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="1.8" ` +
        `stroke-linecap="round" stroke-linejoin="round" aria-hidden="true">${shapes}</svg>`,
    );
}

// An icon at another size than its own.
function icon(name, size) {
    return trustedMarkup(
        ICONS[name].text.replace(/^<svg(?: width="\d+" height="\d+")?/, `<svg width="${size}" height="${size}"`),
    );
}

function fillIcons(root) {
    for (const element of root.querySelectorAll("[data-icon]")) {
        fill(element, ICONS[element.dataset.icon]);
    }
}
