// Which page shows: the part of the address after "#".

class Router {
    constructor() {
        this.routes = [];
        this.current = "/"; // with its query, if any
        this._guard = null;
        this._question = null; // the guard's answer while it is being asked
        this._reverting = null;
        this._openings = 0;
        this.isDrawing = false;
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

    // Opens the page of the address anew. Answers once it is drawn, or fails.
    async dispatch() {
        this.current = location.hash.slice(1) || "/";
        const path = this.path();
        const route = this.match(path) ?? this.match("/");
        const opening = ++this._openings;
        this.isDrawing = true;
        try {
            await route.handler(route.pattern.exec(path)?.slice(1) ?? []);
        } catch (error) {
            if (opening === this._openings) showPageFailure(error);
        }
        if (opening === this._openings) this.isDrawing = false;
    }

    // The path that shows, without its query.
    path() {
        return this.current.split("?")[0];
    }

    match(path) {
        return this.routes.find((each) => each.path === path) ?? this.routes.find((each) => each.pattern.test(path));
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
