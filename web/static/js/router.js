// Which page shows: the part of the address after "#".

class Router {
    constructor() {
        this.routes = [];
        this.current = "/"; // with its query, if any
        this._guard = null;
        this._question = null; // the guard's answer while it is being asked
        this._reverting = null;
        this._running = false;
        this._again = false;
        this.beforeRender = () => {};
        this.afterRender = () => {};
        window.addEventListener("hashchange", () => this._onHashChange());
        window.addEventListener("langchange", async () => {
            if (window.__langSelfHandler) return;
            const focused = document.activeElement?.id;
            await this.dispatch();
            if (focused) document.getElementById(focused)?.focus({ preventScroll: true });
        });
    }

    // A path may hold parts such as ":id"; the handler gets them as one array.
    on(path, handler) {
        const pattern = path.replace(/:\w+/g, "([^/]+)");
        this.routes.push({ path, handler, pattern: new RegExp(`^${pattern}$`) });
    }

    async navigate(path) {
        const stays = location.hash === `#${path}`;
        if (!(await this._mayLeave())) return;
        if (stays) this.dispatch();
        else location.hash = path;
    }

    // An asynchronous function that answers whether the page may be left. It is forgotten once it has agreed.
    setLeaveGuard(guard) {
        this._guard = guard;
    }

    init() {
        if (location.hash.length > 1) this.dispatch();
        else location.hash = "/quick";
    }

    // Renders one page at a time; what was asked for meanwhile comes right after.
    async dispatch() {
        this._again = true;
        if (this._running) return;
        this._running = true;
        while (this._again) {
            this._again = false;
            await this._render();
        }
        this._running = false;
    }

    // The path that shows, without its query.
    path() {
        return this.current.split("?")[0];
    }

    match(path) {
        return this.routes.find((each) => each.path === path) ?? this.routes.find((each) => each.pattern.test(path));
    }

    async _render() {
        const before = this.path();
        this.current = location.hash.slice(1) || "/";
        window.__langSelfHandler = false;
        const path = this.path();
        if (path !== before) document.getElementById("app").scrollTop = 0;
        const route = this.match(path) ?? this.match("/");
        try {
            this.beforeRender(path);
            const rendering = route.handler(route.pattern.exec(path)?.slice(1) ?? []);
            this.afterRender(path);
            await rendering;
        } catch (error) {
            console.error("[Router] Page failed:", this.current, error);
            showErrorBox(t("Route Error"), `${t("Route")}: ${this.current}`, error);
        }
    }

    async _onHashChange() {
        if (location.hash === this._reverting) {
            this._reverting = null;
            return;
        }
        if (this._guard && !(await this._mayLeave())) {
            const back = `#${this.current}`;
            if (location.hash !== back) {
                this._reverting = back;
                location.hash = back;
            }
            return;
        }
        this.dispatch();
    }

    async _mayLeave() {
        if (!this._guard) return true;
        this._question ??= this._askGuard();
        const leaves = await this._question;
        this._question = null;
        return leaves;
    }

    async _askGuard() {
        let leaves = true;
        try {
            leaves = await this._guard();
        } catch (error) {
            console.error("[Router] The page could not say whether it may be left:", error);
        }
        if (leaves) this._guard = null;
        return leaves;
    }
}

const router = new Router();

// What shows in place of a page that failed.
function showErrorBox(title, text, error) {
    document.getElementById("app").innerHTML = `
        <div class="error-box" role="alert">
            <h2>${escapeHtml(title)}</h2>
            <p>${escapeHtml(text)}</p>
            <p>${escapeHtml(error?.message ?? error)}</p>
            <details><summary>${t("View Technical Details")}</summary><pre>${escapeHtml(error?.stack)}</pre></details>
        </div>`;
}
