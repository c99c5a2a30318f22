// The object that the program's window puts into every page. A plain browser has none.
const host = {
    present() {
        return typeof window.lumastra?.invoke === "function";
    },
    // Rejects with the command's error text: "[ERR_CODE] message".
    async invoke(command, args = {}) {
        if (!this.present()) throw new Error(t("Desktop bridge unavailable"));
        return window.lumastra.invoke(command, args);
    },
    // Answers a function that ends the listening; a page's signal ends it too. The handler gets {payload}.
    async listen(event, handler, signal) {
        if (!this.present() || signal?.aborted) return () => {};
        const end = await window.lumastra.listen(event, (message) => signal?.aborted || handler(message));
        if (signal?.aborted) end();
        else signal?.addEventListener("abort", end);
        return end;
    },
    // The address under which the page can show a local file.
    fileUrl(path) {
        if (!path || !window.lumastra?.convertFileSrc) return path;
        return window.lumastra.convertFileSrc(path);
    },
};
