/*
 * Splits a shader's text into tokens and takes two things from them: the same text as C++, and its
 * structures and entry functions. Split keeps blanks, so its tokens joined together give the
 * source again. Translate walks over all of them and drops or replaces single ones. A Reader holds
 * a copy without blanks, from which the constructor of ShaderText picks declarations at the
 * outermost level while it passes over function bodies. It all goes by words, signs and brackets,
 * not by a full grammar. A block, declaration or attribute that breaks off throws
 * std::runtime_error.
 */
#include "Host/Gpu/Shaders/Writer/ShaderText.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>
#include <utility>

namespace
{
struct Token
{
    enum Kind
    {
        kBlank, ///< comments and directives, too
        kWord,
        kAttributes, ///< with their double brackets
        kSign
    };
    Kind kind;
    std::string text;
};

bool IsWordCharacter(char c)
{
    return isalnum(static_cast<unsigned char>(c)) || c == '_';
}

size_t FindAttributesEnd(const std::string& source, size_t begin)
{
    // Inner brackets count as well: "[[a[0]]]" goes up to 3 and is back at 0 only with its last
    // bracket.
    int depth = 0;
    for (size_t i = begin; i < source.size(); ++i)
    {
        depth += source[i] == '[' ? 1 : source[i] == ']' ? -1 : 0;
        if (depth == 0)
            return i + 1;
    }
    throw std::runtime_error("an attribute has no end");
}

/// How long the token at that place is.
Token ReadToken(const std::string& source, size_t at, bool isLineBegin)
{
    // The end may be npos when a search found nothing. std::min cuts it to the text, so a line
    // comment at the very end needs no line break.
    const auto until = [&](Token::Kind kind, size_t end) {
        return Token{kind, source.substr(at, std::min(end, source.size()) - at)};
    };
    const char c = source[at];
    if (isspace(static_cast<unsigned char>(c)))
        return until(Token::kBlank, at + 1);
    // The line break stays outside, as a token of its own, which tells Split that a new line
    // begins.
    if (source.compare(at, 2, "//") == 0 || (c == '#' && isLineBegin))
        return until(Token::kBlank, source.find('\n', at));
    if (source.compare(at, 2, "/*") == 0)
        return until(Token::kBlank, source.find("*/", at) + 2);
    if (source.compare(at, 2, "[[") == 0)
        return until(Token::kAttributes, FindAttributesEnd(source, at));
    if (IsWordCharacter(c))
    {
        size_t end = at;
        // Dots belong only to words that begin with a digit: "1.5f" is one token, but "a.xy" is
        // three. Otherwise Translate would take the digits behind the dot for a member.
        while (end < source.size() && (IsWordCharacter(source[end]) || (isdigit(c) && source[end] == '.')))
            ++end;
        return until(Token::kWord, end);
    }
    // "==" has to stay whole, or Translate would see the "=" of an assignment in it.
    for (const char* sign : {"==", "+=", "-=", "*=", "/=", "->", "::"})
        if (source.compare(at, 2, sign) == 0)
            return until(Token::kSign, at + 2);
    return until(Token::kSign, at + 1);
}

std::vector<Token> Split(const std::string& source)
{
    std::vector<Token> tokens;
    bool isLineBegin = true;
    // The last token's length moves the place on, so there are no gaps.
    for (size_t at = 0; at < source.size(); at += tokens.back().text.size())
    {
        tokens.push_back(ReadToken(source, at, isLineBegin));
        const Token& token = tokens.back();
        // Blanks and comments at the start of a line keep the flag, so an indented "#" still
        // begins a directive. Behind a word or a sign it doesn't, until the next line break.
        isLineBegin = token.kind == Token::kBlank && (isLineBegin || token.text.back() == '\n');
    }
    return tokens;
}

/// "at<0, 1>()" for "xy", or nothing when the word is no swizzle. One component is a member as it is.
std::string TranslateSwizzle(const std::string& word, bool isWritten)
{
    if (word.size() < 2 || word.size() > 4)
        return {};
    // All letters must come from the same set: "xg" is no swizzle.
    for (const char* names : {"xyzw", "rgba"})
        if (word.find_first_not_of(names) == word.npos)
        {
            std::string call = isWritten ? "set<" : "at<";
            for (const char c : word)
                call += std::to_string(strchr(names, c) - names) + ", ";
            // Cuts the ", " behind the last number.
            return call.substr(0, call.size() - 2) + ">()";
        }
    return {};
}

std::string Translate(const std::vector<Token>& tokens)
{
    const auto next = [&](size_t i)
    {
        // Blanks are tokens here, so "v.xy = a" needs this to find its "=" behind "xy". The result
        // is the number of tokens when nothing follows.
        while (++i < tokens.size() && tokens[i].kind == Token::kBlank)
            ;
        return i;
    };
    const auto nextSign = [&](size_t i) { return next(i) < tokens.size() ? tokens[next(i)].text : ""; };
    constexpr const char* kDropped[] = {"vertex", "fragment", "kernel", "constant", "device", "thread"};
    constexpr const char* kAssignments[] = {"=", "+=", "-=", "*=", "/="};
    std::string text;
    int parentheses = 0;
    for (size_t i = 0; i < tokens.size(); ++i)
    {
        const Token& token = tokens[i];
        const bool isMember = i && (tokens[i - 1].text == "." || tokens[i - 1].text == "->");
        parentheses += token.text == "(" ? 1 : token.text == ")" ? -1 : 0;
        // The writer puts this text into a namespace, where an included header would land, too.
        // Other directives stay, since they are blanks that reach the last branch.
        if (token.kind == Token::kAttributes || token.text.starts_with("#include"))
            continue;
        if (token.kind == Token::kWord && isMember)
        {
            // "v.xy = a" becomes "v.set<0, 1>() = a", while "b = v.xy" reads with at<0, 1>().
            const std::string call = TranslateSwizzle(token.text, std::ranges::count(kAssignments, nextSign(i)));
            text += call.empty() ? token.text : call;
        }
        else if (token.kind == Token::kWord && std::ranges::count(kDropped, token.text))
            continue;
        else if (token.text == "threadgroup")
            text += parentheses || nextSign(next(i)) == "*" ? "" : "static"; // all threads of the group have the same
        else
            text += token.text;
    }
    return text;
}

/// Reads tokens one after the other, without the blanks between them.
class Reader
{
public:
    explicit Reader(const std::vector<Token>& tokens)
    {
        // The tokens are copied, so a Reader can be made from a temporary, as the constructor of
        // ShaderText does with a structure's block.
        for (const Token& token : tokens)
            if (token.kind != Token::kBlank)
                m_Tokens.push_back(token);
    }

    bool IsAtEnd() const { return m_At >= m_Tokens.size(); }
    const Token& Next()
    {
        if (IsAtEnd())
            throw std::runtime_error("the text ends too early");
        return m_Tokens[m_At++];
    }

    /// The rest of a block whose brace was read.
    std::vector<Token> ReadBlock()
    {
        std::vector<Token> read;
        // Begins at 1 for the brace that was read before. The brace that brings it to 0 is taken
        // off again, so callers get the content only.
        for (int depth = 1;;)
        {
            read.push_back(Next());
            depth += read.back().text == "{" ? 1 : read.back().text == "}" ? -1 : 0;
            if (depth)
                continue;
            read.pop_back();
            return read;
        }
    }

    /// Reads up to one of the signs, and passes over that sign. Brackets of any kind are kept whole.
    std::vector<Token> ReadUntil(std::string_view signs, char* found = nullptr)
    {
        std::vector<Token> read;
        for (int depth = 0;;)
        {
            const Token& token = Next();
            const char sign = token.kind == Token::kSign ? token.text[0] : ' ';
            // Tested before the depth changes: the ")" that ends a parameter list is found at
            // depth 0 instead of lowering it. In "texture2d<float, access::write> t" the comma is
            // at depth 1 and doesn't separate. Attributes are one token, so their commas don't
            // count either.
            if (depth == 0 && signs.find(sign) != signs.npos)
            {
                if (found)
                    *found = sign;
                return read;
            }
            depth += strchr("([{<", sign) ? 1 : strchr(")]}>", sign) && token.text != "->" ? -1 : 0;
            read.push_back(token);
        }
    }

private:
    std::vector<Token> m_Tokens;
    size_t m_At = 0;
};

/// "[[user(a), flat]]" → "user(a)", "flat"
void AddAttributes(const std::string& text, std::vector<std::string>& attributes)
{
    std::string attribute;
    int depth = 0;
    // Takes off "[[" and "]]". The added comma ends the last attribute like the others. Commas in
    // parentheses stay and blanks go, so "[[patch(triangle, 3)]]" gives "patch(triangle,3)".
    for (const char c : text.substr(2, text.size() - 4) + ",")
    {
        depth += c == '(' ? 1 : c == ')' ? -1 : 0;
        if (c == ',' && depth == 0)
            attributes.push_back(std::exchange(attribute, ""));
        else if (!isspace(static_cast<unsigned char>(c)))
            attribute += c;
    }
}

// Each word pushes the one before from name to type, so the last two remain: "const device Light&
// light" gives "Light" and "light", and "patch_control_point<Point> points" gives "Point" and
// "points". A lone "void" ends up as the name, without a type.
Declaration ReadDeclaration(const std::vector<Token>& tokens)
{
    Declaration declaration;
    bool isNamed = true; // until an array's size or a value begins
    for (const Token& token : tokens)
    {
        if (token.kind == Token::kAttributes)
            AddAttributes(token.text, declaration.attributes);
        // Once cleared it stays cleared, so the 3 in "float a[3]" doesn't become the name.
        // Attributes are still collected behind it.
        isNamed &= token.text != "[" && token.text != "=";
        declaration.isPointer |= token.text == "*";
        declaration.isControlPoints |= token.text == "patch_control_point";
        if (token.kind != Token::kWord || !isNamed)
            continue;
        declaration.type = std::exchange(declaration.name, token.text);
    }
    return declaration;
}
} // namespace

const std::string* Declaration::Find(std::string_view attribute) const
{
    // Compares up to the parenthesis, so "position" doesn't find "position_in_patch". For
    // "buffer(0)" the parenthesis is at 6, and one character from 7 on is the value "0". The
    // result points into this declaration, and its next successful Find overwrites it, so copy the
    // value before searching again.
    for (const std::string& own : attributes)
        if (own == attribute || own.starts_with(std::string(attribute) + "("))
        {
            const size_t open = own.find('(');
            m_Value = open == own.npos ? "" : own.substr(open + 1, own.size() - open - 2);
            return &m_Value;
        }
    return nullptr;
}

const Structure* ShaderText::FindStructure(const std::string& name) const
{
    // The pointer leads into the vector, and is good only as long as the structures aren't
    // changed.
    const auto found = std::ranges::find(structures, name, &Structure::name);
    return found == structures.end() ? nullptr : &*found;
}

ShaderText::ShaderText(const std::string& source)
{
    const std::vector<Token> tokens = Split(source);
    translated = Translate(tokens);
    Reader reader(tokens);
    Declaration before; // attributes that stand before a function
    while (!reader.IsAtEnd())
    {
        const Token token = reader.Next();
        // Every attribute at the outermost level lands here, and the next one replaces it.
        if (token.kind == Token::kAttributes)
            before = ReadDeclaration({token});
        else if (token.text == "{")
            reader.ReadBlock();
        else if (token.text == "struct")
        {
            char found = 0;
            const std::vector<Token> head = reader.ReadUntil("{;", &found);
            Structure structure = {.name = head.empty() ? "" : head[0].text, .fields = {}};
            // A forward declaration has no fields to read.
            if (found == ';')
                continue;
            Reader fields(reader.ReadBlock());
            while (!fields.IsAtEnd())
                structure.fields.push_back(ReadDeclaration(fields.ReadUntil(";")));
            structures.push_back(std::move(structure));
        }
        else if (token.text == "vertex" || token.text == "fragment" || token.text == "kernel")
        {
            EntryFunction function = {.qualifier = token.text};
            // The value is copied before the reset below, because the pointer leads into "before".
            // The reset keeps a patch from reaching the next function.
            if (const std::string* patch = before.Find("patch"))
                function.patch = *patch;
            before = {};
            const Declaration head = ReadDeclaration(reader.ReadUntil("("));
            function.result = head.type;
            function.name = head.name;
            // A comma leads to the next parameter and ")" ends the list. Empty parentheses still
            // give one declaration, without a name, which is left out. The body that follows is
            // skipped by the outer loop.
            for (char found = ','; found == ',';)
            {
                const Declaration parameter = ReadDeclaration(reader.ReadUntil(",)", &found));
                if (!parameter.name.empty() && parameter.name != "void")
                    function.parameters.push_back(parameter);
            }
            functions.push_back(std::move(function));
        }
    }
}
