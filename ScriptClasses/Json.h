#pragma once

#include "ScriptClasses/QuarnEngine.h"

namespace QuarnEngine
{

/// Objects as text, for saved games and servers. Their fields are written as they would be stored with a scene:
///
///     struct Score : System::Object
///     {
///         String* player = nullptr;
///         int32_t points = 0;
///     };
///     static const auto s_Score = Class<Score, System::Object>("Game.Score")
///                                     .Serializable()
///                                     .Field("player", &Score::player)
///                                     .Field("points", &Score::points);
///
///     std::string text = JsonUtility::ToJson(score); // {"player":"Ada","points":3}
///     Score* same = JsonUtility::FromJson<Score>(text);
struct JsonUtility
{
    /// Returns an empty text for null.
    static std::string ToJson(System::Object* object, bool isPretty = false)
    {
        if (!object)
            return {};
        return CallEngine<"QuarnEngine.JsonUtility::ToJsonInternal", std::string>(object, isPretty);
    }
    /// Makes an object from a text, or returns null if that is empty, as at a game's first start:
    ///
    ///     auto* save = JsonUtility::FromJson<Save>(PlayerPrefs::GetString("save"));
    ///     if (!save)
    ///         save = New<Save>();
    ///
    /// Throws if the text is no JSON object. Fields that it doesn't name are as the constructor leaves them.
    template <class T>
    static T* FromJson(std::string_view text)
    {
        static_assert(!std::is_base_of_v<Object, T>, "the player makes these: create one, and overwrite it");
        return static_cast<T*>(Read(text, nullptr, Type::Of<T>()));
    }
    /// Reads a text into an object that exists already. Fields that the text doesn't name stay as they are; an empty
    /// text names none.
    static void FromJsonOverwrite(std::string_view text, System::Object* object) { Read(text, object, nullptr); }

private:
    static System::Object* Read(std::string_view text, System::Object* object, Type* type)
    {
        if (text.empty())
            return nullptr;
        return CallEngine<"QuarnEngine.JsonUtility::FromJsonInternal", System::Object*>(text, object, type);
    }
};

} // namespace QuarnEngine
