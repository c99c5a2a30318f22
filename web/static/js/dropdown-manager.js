// Puts menus beside what opens them. They stand in the body, fixed to the window, so that nothing clips them.

// Below the anchor, above it where there is no room; always inside the window.
function placeBeside(menu, anchor, { gap = 6, margin = 10, alignRight = false } = {}) {
    const box = anchor.getBoundingClientRect();
    const { offsetWidth: width, offsetHeight: height } = menu;
    const left = alignRight ? box.right - width : box.left;
    const below = box.bottom + gap;
    const top = below + height > window.innerHeight - margin ? box.top - gap - height : below;
    menu.style.left = `${Math.max(margin, Math.min(left, window.innerWidth - margin - width))}px`;
    menu.style.top = `${Math.max(margin, top)}px`;
}

// A voice filter's menu: in the click that is about to open it, before the page's own handler does so.
document.addEventListener(
    "click",
    (event) => {
        const trigger = event.target.closest?.(".voice-filter__trigger");
        const menu = trigger?.closest(".voice-filter-dropdown")?.querySelector(".voice-filter__dropdown");
        if (!menu?.classList.contains("hidden")) return;
        requestAnimationFrame(() => {
            menu.style.position = "fixed";
            placeBeside(menu, trigger);
        });
    },
    true,
);

// A menu that ends with a choice, a click elsewhere or on its anchor, or Escape; the arrows move in it. `actions` as in
// onActions.
function openMenu(anchor, { label, content, actions, className = "", role = "menu" }) {
    const open = document.querySelector(".floating-menu");
    open?.close();
    if (open?.anchor === anchor) return;
    anchor.setAttribute("aria-haspopup", role);
    anchor.setAttribute("aria-expanded", true);
    const menu = document.createElement("div");
    menu.className = `context-menu floating-menu ${className}`;
    menu.setAttribute("role", role);
    menu.setAttribute("aria-label", label);
    fill(menu, content);
    document.body.append(menu);
    placeBeside(menu, anchor, { gap: 4, margin: 8 });
    const end = new AbortController();
    const close = () => {
        end.abort();
        anchor.setAttribute("aria-expanded", false);
        const hadFocus = menu.contains(document.activeElement);
        menu.remove();
        if (hadFocus && anchor.isConnected) anchor.focus({ preventScroll: true });
    };
    Object.assign(menu, { anchor, close });
    const { signal } = end;
    // The choice finds the menu gone and the focus back at the anchor.
    menu.addEventListener("click", ({ target }) => target.closest("[data-action]") && close(), { capture: true });
    onActions(menu, actions);
    menu.addEventListener("keydown", (event) => {
        const buttons = [...menu.querySelectorAll("button")];
        const place = buttons.indexOf(document.activeElement);
        const next = {
            ArrowDown: place + 1, ArrowRight: place + 1, ArrowUp: place - 1, ArrowLeft: place - 1, Home: 0, End: -1,
        }[event.key];
        if (["Escape", "Tab"].includes(event.key)) close();
        else if (next === undefined) return;
        else buttons.at(next % buttons.length).focus();
        event.preventDefault();
        event.stopPropagation();
    });
    document.addEventListener("mousedown", ({ target }) => {
        if (![menu, anchor].some((part) => part.contains(target))) close();
    }, { signal, capture: true });
    window.addEventListener("hashchange", close, { signal });
    (menu.querySelector("[aria-checked=true]") ?? menu.querySelector("button"))?.focus({ preventScroll: true });
}
