// Helps people who work by keyboard or screen reader.

document.addEventListener("DOMContentLoaded", () => {
    const link = document.createElement("a");
    link.className = "skip-link";
    link.href = "#app";
    link.dataset.i18n = "Skip to main content";
    link.textContent = t("Skip to main content");
    link.addEventListener("click", (event) => {
        event.preventDefault(); // the address belongs to the router
        document.getElementById("app").focus();
    });
    document.body.prepend(link);
});

document.addEventListener("keydown", (event) => {
    if (event.key !== "Escape") return;
    for (const menu of document.querySelectorAll(".voice-filter__dropdown")) menu.classList.add("hidden");
});
