// The maker's announcement at the foot of the sidebar: Markdown, cut down to harmless elements.

const ALLOWED_ELEMENTS = new Set(
    ("A P BR STRONG EM CODE PRE SPAN UL OL LI BLOCKQUOTE H1 H2 H3 H4 H5 H6 HR DEL TABLE THEAD TBODY TR TH TD INPUT " +
        "LABEL").split(" "),
);
// These go with all that is in them; of any other unknown element the content stays.
const DROPPED_ELEMENTS = new Set(
    ("SCRIPT STYLE LINK META BASE IFRAME OBJECT EMBED APPLET FRAME FRAMESET FORM SVG MATH TEMPLATE NOSCRIPT CANVAS " +
        "VIDEO AUDIO SOURCE TRACK PICTURE MARQUEE PORTAL DIALOG").split(" "),
);
const ALLOWED_ATTRIBUTES = {
    A: ["href"],
    INPUT: ["type", "checked", "disabled"],
    TH: ["align"],
    TD: ["align"],
};
const SAFE_ADDRESS = /^(https?:\/\/|mailto:)[^\s\u0000-\u001f\u007f]*$/i;

// Children first, so that unwrapping an element never brings an unchecked one into the page.
function sanitizeAnnouncement(parent) {
    for (const node of [...parent.childNodes]) {
        if (node.nodeType === Node.TEXT_NODE) continue;
        const name = node.nodeName.toUpperCase();
        if (node.nodeType !== Node.ELEMENT_NODE || DROPPED_ELEMENTS.has(name)) {
            node.remove();
            continue;
        }
        sanitizeAnnouncement(node);
        if (!ALLOWED_ELEMENTS.has(name) || !isHarmless(node)) {
            node.replaceWith(...node.childNodes);
            continue;
        }
        for (const { name: attribute } of [...node.attributes]) {
            if (!ALLOWED_ATTRIBUTES[name]?.includes(attribute)) node.removeAttribute(attribute);
        }
        if (name === "INPUT") node.disabled = true;
        if (name === "A") {
            node.rel = "noopener noreferrer";
            node.target = "_blank";
        }
    }
}

function isHarmless(element) {
    if (element.nodeName === "A") return SAFE_ADDRESS.test((element.getAttribute("href") ?? "").trim());
    return element.nodeName !== "INPUT" || element.getAttribute("type")?.toLowerCase() === "checkbox";
}

function announcementBody(markdown) {
    const template = document.createElement("template"); // inert: nothing in it runs or loads
    try {
        template.innerHTML = marked.parse(markdown, { gfm: true, breaks: true, async: false });
        sanitizeAnnouncement(template.content);
    } catch (error) {
        console.warn("[Announcement] Shown as plain text:", error);
        template.innerHTML = html`<p>${markdown}</p>`;
    }
    return template.content;
}

window.__announcementPanel = {
    _render: 0, // only the newest answer counts

    async init() {
        const panel = document.getElementById("announcementPanel");
        if (!panel || !host.present()) return;
        const render = ++this._render;
        const announcement = await host.invoke("get_announcement", { language: I18N.getLang() }).catch((error) => {
            console.warn("[Announcement] Not loaded:", error);
            return null;
        });
        if (render !== this._render) return;
        this.clear();
        if (!announcement?.title) return;
        const body = document.createElement("div");
        body.className = "announcement-body selectable";
        body.append(announcementBody(announcement.content ?? ""));
        panel.className = "announcement-panel";
        panel.append(body);
    },

    clear() {
        const panel = document.getElementById("announcementPanel");
        panel.className = "";
        panel.replaceChildren();
    },
};

// Called once at the start, after the language has been chosen.
function attachAnnouncements() {
    document.getElementById("announcementPanel").addEventListener("click", (event) => {
        const link = event.target.closest("a");
        if (!link || link.protocol === "mailto:") return; // the window hands mail addresses on by itself
        event.preventDefault();
        openOutside(link.href);
    });
    const reload = () => window.__announcementPanel.init();
    host.listen("announcement-updated", reload);
    window.addEventListener("langchange", reload);
    reload();
}
