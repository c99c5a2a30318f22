#include "commands/tables.h"
#include "translation/translate.h"

std::vector<Command> subtitle_commands()
{
    return {
        command("translate_srt", Runs::Task, {"inputSrt", "outputSrt", "sourceLang", "targetLang"},
                [](const CallContext& call, const std::string& input, const std::string& output,
                   const std::string& source_language,
                   const std::string& target_language) -> Result<JsonRecord> {
                    TranslatedTexts translated =
                        TRY(translate_srt(input, output, source_language, target_language, call.stop));
                    return JsonRecord{{"fallback_count", translated.fallbacks.size()},
                                      {"fallback_indices", translated.fallbacks},
                                      {"output_srt", output},
                                      {"status", "ok"},
                                      {"translated_count", translated.texts.size()}};
                }),
    };
}
