// The error reports that are kept on this machine.

const ERROR_PAGE_SIZE = 20;
const ERROR_CATEGORIES = {
    // value: [label, colour]
    auth: ["Auth Error", "error"],
    validation: ["Validation Error", "warning"],
    project: ["Project Error", "brand"],
    voice: ["Voice Error", "purple"],
    settings: ["Settings Error", "teal"],
    pipeline: ["Pipeline Error", "error"],
    editor: ["Editor Error", "brand"],
    system: ["System Error", "error"],
};
const errorList = { page: 1, user: "", category: "" };

async function renderErrors() {
    const categories = Object.entries(ERROR_CATEGORIES).map(([value, [label]]) => [value, label]);
    showPage(
        html`
            <div class="page">
                <h2 class="page-title page-header">${t("Error Logs Viewer")}</h2>
                <form class="form-row form-group" id="errorFilters" data-action="filter">
                    <input class="form-input" name="user" value="${errorList.user}"
                        placeholder="${t("Filter by user email")}" aria-label="${t("Filter by user email")}">
                    <select class="form-input" name="category" aria-label="${t("Type")}">
                        ${optionList(translated([["", "All Types"], ...categories]), errorList.category)}
                    </select>
                    <button type="submit" class="btn btn-primary">${t("Filter")}</button>
                    <button type="button" class="btn btn-secondary" data-action="clear">${t("Clear")}</button>
                </form>
                <div id="errorList">${t("Loading...")}</div>
                <div class="pager" id="errorPages"></div>
            </div>`,
        {
            actions: {
                filter: filterErrors,
                clear: clearErrorFilters,
                page: ({ dataset }) => changeErrorPage(Number(dataset.page)),
                details: ({ dataset }) => viewErrorDetail(dataset.id),
            },
        },
    );
    await loadErrors();
}

function filterErrors() {
    const { user, category } = document.getElementById("errorFilters").elements;
    Object.assign(errorList, { page: 1, user: user.value.trim(), category: category.value });
    return loadErrors();
}

function clearErrorFilters() {
    for (const field of document.getElementById("errorFilters").elements) field.value = "";
    return filterErrors();
}

function changeErrorPage(page) {
    errorList.page = page;
    return loadErrors();
}

async function loadErrors() {
    const { page, user, category } = errorList;
    const query = new URLSearchParams({ limit: ERROR_PAGE_SIZE, offset: (page - 1) * ERROR_PAGE_SIZE });
    if (user) query.set("user", user);
    if (category) query.set("category", category);
    let answer;
    try {
        answer = await api.get(`/system/errors?${query}`);
    } catch (error) {
        const words = displayError(error, t("Failed to load error logs"));
        showError(words, "system", { error });
        answer = { failure: words };
    }
    const list = document.getElementById("errorList");
    if (!list) return; // left meanwhile
    const errors = Array.isArray(answer.errors) ? answer.errors : [];
    fill(list, errors.length > 0 ? errorTable(errors) : html`<p class="text-muted">${answer.failure || t("No error logs")}</p>`);
    fill(document.getElementById("errorPages"), errors.length > 0 ? errorPages(answer.total) : "");
}

function errorTime(timestamp) {
    const time = new Date(timestamp);
    return Number.isNaN(time.getTime()) ? timestamp : time.toLocaleString("zh-CN");
}

function errorPill(category) {
    const [label, colour] = ERROR_CATEGORIES[category] ?? [category, ""];
    return html`<span class="tag tag--${colour}">${t(label)}</span>`;
}

function errorTable(errors) {
    const titles = ["Time", "User", "Type", "Error Message", "Action"].map((title) => html`<th>${t(title)}</th>`);
    const rows = errors.map(({ id, timestamp, user, category, message }) => html`
        <tr>
            <td>${errorTime(timestamp)}</td>
            <td>${user || "anonymous"}</td>
            <td>${errorPill(category)}</td>
            <td><div class="truncate error-message">${message || t("Unknown error")}</div></td>
            <td><button type="button" class="btn btn-secondary btn-sm" data-action="details" data-id="${id}">${t("View Details")}</button></td>
        </tr>`);
    return html`<div class="table-scroll" tabindex="0"><table class="data-table"><thead><tr>${titles}</tr></thead><tbody>${rows}</tbody></table></div>`;
}

function errorPages(total) {
    const count = Math.ceil(total / ERROR_PAGE_SIZE);
    if (count <= 1) return "";
    const { page } = errorList;
    const button = (target, label) => html`
        <button type="button" class="btn btn-secondary btn-sm" data-action="page" data-page="${target}">${t(label)}</button>`;
    return html`
        ${page > 1 ? button(page - 1, "Previous") : ""}
        <span>${tf("Page {0} / {1}, Total items: {2}", [page, count, total])}</span>
        ${page < count ? button(page + 1, "Next") : ""}`;
}

async function viewErrorDetail(id) {
    let report;
    try {
        report = await api.get(`/system/errors/${encodeURIComponent(id)}`);
        if (!report) throw new Error(t("The report is no longer there"));
    } catch (error) {
        showError(displayError(error, t("Failed to load error details")), "system", { error });
        return;
    }
    const { error, request } = report;
    const block = (title, content) => html`<h3 class="error-detail__title">${t(title)}</h3>${content}`;
    const facts = (rows) =>
        html`<dl class="error-report-dialog__facts">${rows.map(([label, value]) => html`<dt>${t(label)}</dt><dd>${value || "N/A"}</dd>`)}</dl>`;
    const text = (value) => html`<p class="selectable">${value}</p>`;
    createModal({
        title: t("Error Details"),
        size: "wide",
        body: html`
            <dl class="error-report-dialog__facts selectable">
                <dt>${t("Error ID")}</dt><dd><code>${report.id}</code></dd>
                <dt>${t("Time")}</dt><dd>${errorTime(report.timestamp)}</dd>
                <dt>${t("User")}</dt><dd>${report.user || "anonymous"}</dd>
                <dt>${t("Type")}</dt><dd>${errorPill(report.category)}</dd>
            </dl>
            ${block("Error Message", text(report.userMessage || t("Unknown error")))}
            ${report.url ? block("Page URL", text(report.url)) : ""}
            ${error ? block("Error Object", html`${facts([["Name", error.name], ["Message", error.message]])}<pre>${error.stack || "N/A"}</pre>`) : ""}
            ${request ? block("Request Info", requestFacts(request, facts)) : ""}
            ${report.userAgent ? block("User Agent", text(report.userAgent)) : ""}
            ${report.appVersion ? block("App Version", text(report.appVersion)) : ""}
            ${report.stack_trace ? technicalDetails(report.stack_trace) : ""}`,
        footer: html`<button type="button" class="btn btn-primary" data-modal-close>${t("Close")}</button>`,
    });
}

function requestFacts({ method, url, statusCode, data }, facts) {
    const rows = [["Method", method], ["URL", url]];
    if (statusCode) rows.push(["Status Code", statusCode]);
    return html`${facts(rows)}${data ? html`<pre>${JSON.stringify(data, null, 2)}</pre>` : ""}`;
}
