/*
 * Resolves the directives and macros of shader code and returns the text that is left. Comments
 * and continued lines are tidied up first; then the code is read line by line, where directives
 * change the macros and the stack of open branches, and lines of active branches are gathered and
 * expanded. The tokens of a text, put together, give that text again, so that expansion can work
 * on tokens and still keep the spacing. Conditions have their macros expanded before a small
 * recursive parser computes them.
 */
#include "GameData/Preprocessor.h"

#include <algorithm>
#include <cctype>
#include <map>
#include <optional>
#include <sstream>
#include <stdexcept>

namespace GameData
{

static bool IsWordCharacter(char c)
{
    return isalnum(static_cast<unsigned char>(c)) || c == '_';
}
bool IsBlank(const std::string& token)
{
    return isspace(static_cast<unsigned char>(token[0])) || token.starts_with("//");
}
bool IsName(const std::string& token)
{
    return IsWordCharacter(token[0]) && !isdigit(static_cast<unsigned char>(token[0]));
}

// Words and numbers become one token, as does a // comment without its line end; other characters
// stand alone, so "&&" is two tokens. A dot belongs to a token that starts with a digit: "1.5f" is
// one token, but "a.x" is three.
Tokens SplitIntoTokens(const std::string& text)
{
    Tokens tokens;
    for (size_t at = 0; at < text.size(); at += tokens.back().size())
    {
        size_t end = at + 1;
        if (text.compare(at, 2, "//") == 0)
            end = std::min(text.find('\n', at), text.size());
        else if (IsWordCharacter(text[at]))
            while (end < text.size() && (IsWordCharacter(text[end]) || (isdigit(text[at]) && text[end] == '.')))
                ++end;
        tokens.push_back(text.substr(at, end - at));
    }
    return tokens;
}

namespace
{
/// Removes comments of several lines, and joins lines that a "\" continues.
std::string JoinLines(std::string code)
{
    for (size_t at = 0; (at = code.find("\\\n", at)) != code.npos;)
        code.erase(at, 2);
    for (size_t at = 0; (at = code.find_first_of('/', at)) != code.npos; ++at)
        if (code.compare(at, 2, "//") == 0)
            at = std::min(code.find('\n', at), code.size() - 1);
        else if (code.compare(at, 2, "/*") == 0)
            code.replace(at, std::min(code.find("*/", at + 2), code.size() - 2) + 2 - at, " ");
    return code;
}

Tokens SplitWithoutBlanks(const std::string& text)
{
    Tokens tokens = SplitIntoTokens(text);
    std::erase_if(tokens, IsBlank);
    return tokens;
}

/// The number that follows an #if, by C's rules.
class Condition
{
public:
    explicit Condition(const std::string& text) : m_Tokens(SplitWithoutBlanks(text)) {}
    bool IsTrue() { return Read(0) != 0; }

private:
    // Compares character by character, because an operator such as "&&" is spread over several
    // tokens. The position moves only when the whole sign is there.
    bool Take(const std::string& sign)
    {
        for (size_t i = 0; i < sign.size(); ++i)
            if (m_At + i >= m_Tokens.size() || m_Tokens[m_At + i] != sign.substr(i, 1))
                return false;
        m_At += sign.size();
        return true;
    }
    long ReadValue()
    {
        if (Take("!"))
            return !ReadValue();
        if (Take("-"))
            return -ReadValue();
        if (Take("("))
        {
            const long value = Read(0);
            Take(")");
            return value;
        }
        if (m_At == m_Tokens.size())
            throw std::runtime_error("a shader's #if lacks a value");
        const std::string& token = m_Tokens[m_At++];
        // Base 0 lets std::stol() read "0x10" as 16 and "010" as 8. It stops at a suffix, so "1u"
        // is 1, and throws if the token is no number.
        return IsName(token) ? 0 : std::stol(token, nullptr, 0); // a name that nobody has defined
    }
    /// Reads an expression as far as its operators bind more closely than that level.
    long Read(size_t level)
    {
        // From the loosest binding to the tightest. "<=" must stand before "<", which would
        // otherwise match first and leave the "=" behind.
        static const std::vector<std::vector<std::string>> kOperators = {
            {"||"}, {"&&"}, {"==", "!="}, {"<=", ">=", "<", ">"}, {"+", "-"}, {"*", "/", "%"}};
        if (level == kOperators.size())
            return ReadValue();
        // In "1 + 2 * 3" the level of "+" gets 1 from the level above, takes the sign, and gets 2
        // * 3 = 6 from there, which makes 7. The loop groups from the left: 8 - 3 - 2 is 5 - 2 =
        // 3.
        long value = Read(level + 1);
        for (;;)
        {
            const auto& operators = kOperators[level];
            const auto sign = std::ranges::find_if(operators, [&](const std::string& text) { return Take(text); });
            if (sign == operators.end())
                return value;
            value = Apply(*sign, value, Read(level + 1));
        }
    }
    static long Apply(const std::string& sign, long a, long b)
    {
        if ((sign == "/" || sign == "%") && b == 0)
            throw std::runtime_error("a shader's #if divides by 0");
        return sign == "||"   ? a || b
               : sign == "&&" ? a && b
               : sign == "==" ? a == b
               : sign == "!=" ? a != b
               : sign == "<=" ? a <= b
               : sign == ">=" ? a >= b
               : sign == "<"  ? a < b
               : sign == ">"  ? a > b
               : sign == "+"  ? a + b
               : sign == "-"  ? a - b
               : sign == "*"  ? a * b
               : sign == "/"  ? a / b
                              : a % b;
    }

    Tokens m_Tokens; // without blanks, each sign alone
    size_t m_At = 0;
};

class Preprocessor
{
public:
    explicit Preprocessor(const std::vector<std::string>& defined)
    {
        // With 1 as the body, "#if NAME" holds for these names just as "#ifdef NAME" does.
        for (const std::string& name : defined)
            m_Macros[name].body = {"1"};
    }

    std::string Run(const std::string& code)
    {
        std::string text, pending; // a macro's arguments may stand on several lines
        std::istringstream lines(JoinLines(code));
        for (std::string line; std::getline(lines, line);)
        {
            const size_t begin = line.find_first_not_of(" \t");
            if (begin != line.npos && line[begin] == '#')
            {
                // The text so far must be expanded before the directive takes effect, as a #define
                // or #undef applies only to what follows it. A macro's arguments therefore can't
                // continue past a directive.
                Expand(SplitIntoTokens(pending), text);
                pending.clear();
                Follow(line.substr(begin + 1));
            }
            else if (IsActive())
                pending += line + "\n";
        }
        Expand(SplitIntoTokens(pending), text);
        if (!m_Branches.empty())
            throw std::runtime_error("a shader's #if lacks its #endif");
        return text;
    }

private:
    struct Branch
    {
        bool isActive;
        bool wasActive; ///< this one, or one before it
    };
    struct Macro
    {
        // Without a value, the name is replaced wherever it stands; with one, Expand() requires a
        // "(" behind it.
        std::optional<Tokens> parameters;
        Tokens body;
        bool isOpen = false; ///< within itself it means nothing
    };

    // An active branch within an inactive one is still skipped. Outside of branches this is true.
    bool IsActive() const { return std::ranges::all_of(m_Branches, &Branch::isActive); }

    bool Evaluate(const std::string& condition)
    {
        std::string text;
        const Tokens tokens = SplitWithoutBlanks(condition);
        // "defined" is resolved before the expansion, which would replace the very name it asks
        // about. "defined(A) && B" becomes "1&&B" if A is defined. The 3 skips "(", the name and
        // ")", and the loop itself skips "defined".
        for (size_t i = 0; i < tokens.size(); ++i)
            if (tokens[i] == "defined")
            {
                const bool isInParentheses = tokens.at(i + 1) == "(";
                text += m_Macros.contains(tokens.at(i + 1 + isInParentheses)) ? "1" : "0";
                i += isInParentheses ? 3 : 1;
            }
            else
                text += tokens[i];
        std::string expanded;
        Expand(SplitIntoTokens(text), expanded);
        return Condition(expanded).IsTrue();
    }

    void Follow(const std::string& line)
    {
        std::istringstream words(line);
        std::string directive, rest;
        words >> directive >> std::ws;
        std::getline(words, rest);
        rest = rest.substr(0, rest.find("//"));
        // The added space guarantees a token, even for directives with nothing behind them, such
        // as #endif.
        const std::string name = SplitIntoTokens(rest + " ").front();
        const auto begin = [&](bool isActive) { m_Branches.push_back({isActive, isActive}); };
        // Branches are opened within inactive code too, so that each #endif closes its own. An #if
        // there isn't evaluated, as its macros may be missing.
        if (directive == "ifdef" || directive == "ifndef")
            begin(m_Macros.contains(name) == (directive == "ifdef"));
        else if (directive == "if")
            begin(IsActive() && Evaluate(rest));
        else if (m_Branches.empty() && (directive == "elif" || directive == "else" || directive == "endif"))
            throw std::runtime_error("a shader's #" + directive + " lacks its #if");
        else if (directive == "elif" || directive == "else")
        {
            Branch& branch = m_Branches.back();
            // Once a branch of the group was active, later ones stay off: after a true #if,
            // neither #elif nor #else is taken, and the #elif isn't evaluated.
            branch.isActive = !branch.wasActive && (directive == "else" || Evaluate(rest));
            branch.wasActive |= branch.isActive;
        }
        else if (directive == "endif")
            m_Branches.pop_back();
        else if (directive == "define" && IsActive())
            Define(name, rest.substr(name.size()));
        else if (directive == "undef" && IsActive())
            m_Macros.erase(name);
    }

    /// Defines a macro by the text behind its name: "(a, b) a * b", or " 3".
    void Define(const std::string& name, const std::string& rest)
    {
        Macro macro;
        size_t begin = 0;
        // Only a "(" directly behind the name begins parameters: "F(a) a" has one, while in "F
        // (a)" the "(a)" is the body.
        if (rest.starts_with('('))
        {
            begin = rest.find(')') + 1;
            macro.parameters.emplace();
            for (std::string& token : SplitWithoutBlanks(rest.substr(0, begin)))
                if (IsName(token))
                    macro.parameters->push_back(std::move(token));
        }
        begin = std::min(rest.find_first_not_of(" \t", begin), rest.size());
        macro.body = SplitIntoTokens(rest.substr(begin));
        m_Macros[name] = std::move(macro);
    }

    void Expand(const Tokens& tokens, std::string& text)
    {
        for (size_t i = 0; i < tokens.size(); ++i)
        {
            // The iterator stays valid through the recursion below, since expanding adds and
            // removes no macros.
            const auto macro = m_Macros.find(tokens[i]);
            std::vector<std::string> arguments;
            size_t last = i;
            if (macro == m_Macros.end() || macro->second.isOpen ||
                (macro->second.parameters && !ReadArguments(tokens, last, arguments)))
            {
                text += tokens[i];
                continue;
            }
            const Tokens body = Fill(macro->second, arguments);
            // Keeps a macro that names itself from recursing forever: with "A" defined as "A + 1",
            // "A" becomes "A + 1". The arguments were already expanded, before this mark is set.
            macro->second.isOpen = true;
            Expand(body, text);
            macro->second.isOpen = false;
            i = last;
        }
    }

    /// Reads the arguments behind the name at that place, and moves the place to their end. Returns false when there
    /// are none.
    bool ReadArguments(const Tokens& tokens, size_t& place, std::vector<std::string>& arguments)
    {
        size_t i = place + 1;
        while (i < tokens.size() && IsBlank(tokens[i]))
            ++i;
        if (i == tokens.size() || tokens[i] != "(")
            return false;
        Tokens argument;
        int depth = 0;
        for (; i < tokens.size(); ++i)
        {
            const std::string& token = tokens[i];
            depth += token == "(" ? 1 : token == ")" ? -1 : 0;
            // Only commas outside of inner parentheses separate arguments: "F(a, (b, c))" has two,
            // "a" and " (b, c)". The outermost parentheses belong to none.
            if (depth == 0 || (depth == 1 && token == ","))
            {
                Expand(argument, arguments.emplace_back());
                argument.clear();
            }
            else if (depth > 1 || token != "(")
                argument.push_back(token);
            if (depth == 0)
            {
                // Set only on success, so that Expand() goes on behind the ")".
                place = i;
                return true;
            }
        }
        throw std::runtime_error("a shader's " + tokens[place] + " lacks a )");
    }

    static Tokens Fill(const Macro& macro, const std::vector<std::string>& arguments)
    {
        if (!macro.parameters)
            return macro.body;
        std::string text;
        for (const std::string& token : macro.body)
        {
            const auto parameter = size_t(std::ranges::find(*macro.parameters, token) - macro.parameters->begin());
            text += parameter < arguments.size() ? arguments[parameter] : token;
        }
        // Split anew, because an argument may consist of several tokens.
        return SplitIntoTokens(text);
    }

    std::map<std::string, Macro> m_Macros;
    std::vector<Branch> m_Branches;
};
} // namespace

std::string Preprocess(const std::string& code, const std::vector<std::string>& defined)
{
    // A new object for each call, so that macros of one shader don't reach the next.
    return Preprocessor(defined).Run(code);
}

} // namespace GameData
