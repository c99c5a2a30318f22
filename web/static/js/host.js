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
    // Answers a function that ends the listening. The handler gets {payload}.
    async listen(event, handler) {
        return this.present() ? window.lumastra.listen(event, handler) : () => {};
    },
    // The address under which the page can show a local file.
    fileUrl(path) {
        if (!path || !window.lumastra?.convertFileSrc) return path;
        return window.lumastra.convertFileSrc(path);
    },
};
