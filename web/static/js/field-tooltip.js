// Help beside a field: <span class="field-help-trigger" data-help="..."></span>. One bubble serves them all.
// Hovering shows it; a click, Enter or Space pins it.

const FieldTooltip = {
    _bubble: null,
    _trigger: null, // whose text shows
    _isPinned: false,
    _hideTimer: 0,

    attach(root) {
        for (const trigger of root.querySelectorAll(".field-help-trigger:not([data-help-ready])")) {
            trigger.dataset.helpReady = "1";
            trigger.tabIndex = 0;
            trigger.setAttribute("role", "button");
            trigger.setAttribute("aria-label", trigger.dataset.help);
            if (!trigger.innerHTML.trim()) fill(trigger, icon("question", 14));
            const area = trigger.closest(".form-label-row") ?? trigger;
            area.addEventListener("mouseenter", () => !this._isPinned && this._show(trigger));
            area.addEventListener("mouseleave", () => this._hideSoon());
            trigger.addEventListener("click", (event) => {
                event.preventDefault();
                event.stopPropagation();
                this._togglePin(trigger);
            });
            trigger.addEventListener("keydown", (event) => {
                if (event.key !== "Enter" && event.key !== " ") return;
                event.preventDefault();
                this._togglePin(trigger);
            });
        }
    },

    _togglePin(trigger) {
        const wasPinned = this._isPinned && this._trigger === trigger;
        this._hide();
        if (wasPinned) return;
        this._show(trigger);
        this._isPinned = true;
        trigger.classList.add("field-help-trigger--pinned");
        this._bubble.classList.add("tooltip-bubble--pinned");
    },

    _show(trigger) {
        clearTimeout(this._hideTimer);
        if (!this._bubble) this._createBubble();
        this._trigger = trigger;
        this._bubble.textContent = trigger.dataset.help;
        this._bubble.hidden = false;
        this._place();
    },

    _hideSoon() {
        clearTimeout(this._hideTimer);
        if (!this._isPinned) this._hideTimer = setTimeout(() => this._hide(), 80);
    },

    _hide() {
        clearTimeout(this._hideTimer);
        this._trigger?.classList.remove("field-help-trigger--pinned");
        this._bubble?.classList.remove("tooltip-bubble--pinned");
        if (this._bubble) this._bubble.hidden = true;
        this._trigger = null;
        this._isPinned = false;
    },

    _createBubble() {
        this._bubble = document.createElement("div");
        this._bubble.className = "tooltip-bubble";
        this._bubble.setAttribute("role", "tooltip");
        document.body.append(this._bubble);
        document.addEventListener("click", (event) => !this._bubble.contains(event.target) && this._hide());
        document.addEventListener("keydown", (event) => event.key === "Escape" && this._hide());
        window.addEventListener("hashchange", () => this._hide());
        window.addEventListener("resize", () => this._isPinned && this._place());
    },

    _place() {
        placeBeside(this._bubble, this._trigger, { gap: 6, margin: 8 });
    },
};
