#include "GameData/ShaderSource.h"

#include "GameData/MetalTranslation.h"

#include <algorithm>
#include <deque>
#include <fstream>
#include <sstream>
#include <stdexcept>

namespace GameData
{
namespace
{
/// The settings in the lines of a pass, or in those before the first pass.
struct Section
{
    std::string name;
    std::optional<std::string> grabTexture;
    std::map<std::string, std::string> tags;
    std::map<std::string, ShaderState> state;
    std::vector<std::vector<std::string>> keywords;
    std::string common;
    std::map<std::string, std::string> stages; // by their names in capitals
};

/// All passes once more.
struct Alternative
{
    std::string tag, value;
    std::map<std::string, ShaderState> state; // in place of theirs
};

std::optional<int> FindWord(const std::string& word, const char* words)
{
    std::istringstream stream(words);
    int index = 0;
    for (std::string each; stream >> each; ++index)
        if (each == word)
            return index;
    return std::nullopt;
}

ShaderState ReadStateValue(const std::string& state, const std::string& value)
{
    for (const auto& [states, values] : kShaderStates)
        if (FindWord(state, states))
        {
            if (value[0] == '[')
                return {0, value.substr(1, value.size() - 2)};
            const std::optional<int> named = FindWord(value, values);
            return {named ? float(*named) : std::stof(value)};
        }
    throw std::invalid_argument(state);
}

void ReadState(std::istringstream& words, std::map<std::string, ShaderState>& state)
{
    for (std::string name, value; words >> name >> value;)
        state[name] = ReadStateValue(name, value);
}

/// Finds a text that another one includes: beside it, or among the engine's own, as games may lie elsewhere.
std::filesystem::path FindIncluded(const std::filesystem::path& name, const std::filesystem::path& includer)
{
    const std::filesystem::path beside = includer.parent_path() / name;
    const std::filesystem::path ofEngine = std::filesystem::path(ENGINE_SHADERS) / name.filename();
    return !exists(beside) && exists(ofEngine) ? ofEngine : beside;
}

/// Reads a shader with the texts that it includes. Comments are left out, since games carry the text once for each
/// variant.
std::string ReadText(const std::filesystem::path& path)
{
    constexpr std::string_view kInclude = "#pragma include ";
    std::ifstream file(path);
    if (!file)
        throw std::runtime_error("no shader at " + path.string());
    std::string text;
    for (std::string line; std::getline(file, line);)
        text += line.starts_with(kInclude) ? ReadText(FindIncluded(line.substr(kInclude.size()), path))
                                           : line.substr(0, line.find("//")) + "\n";
    return text;
}

ShaderProperty ReadProperty(std::istringstream& words)
{
    static const std::map<std::string, std::pair<ShaderProperty::Kind, int>> types = {
        {"color", {ShaderProperty::Color, 0}},    {"vector", {ShaderProperty::Vector, 0}},
        {"float", {ShaderProperty::Float, 0}},    {"range", {ShaderProperty::Range, 0}},
        {"int", {ShaderProperty::Int, 0}},        {"texture", {ShaderProperty::Texture, 2}},
        {"volume", {ShaderProperty::Texture, 3}}, {"cube", {ShaderProperty::Texture, 4}},
        {"array", {ShaderProperty::Texture, 5}}};
    ShaderProperty property;
    std::string type;
    words >> property.name >> type;
    std::tie(property.kind, property.dimension) = types.at(type);
    if (property.kind == ShaderProperty::Texture)
    {
        words >> property.texture;
        for (std::string attribute; words >> attribute;)
            property.attributes.push_back(attribute);
    }
    else
        for (float& value : property.value)
            if (!(words >> value))
                value = 0;
    return property;
}

/// "A+B" are both; "_" is none.
std::vector<std::string> SplitKeywords(const std::string& word)
{
    std::vector<std::string> keywords;
    std::istringstream parts(word);
    for (std::string keyword; std::getline(parts, keyword, '+');)
        if (keyword != "_")
            keywords.push_back(keyword);
    return keywords;
}

/// Every way to take one word of each line.
std::vector<std::vector<std::string>> CombineKeywords(const std::vector<std::vector<std::string>>& lines)
{
    std::vector<std::vector<std::string>> sets = {{}};
    for (const std::vector<std::string>& line : lines)
    {
        std::vector<std::vector<std::string>> longer;
        for (const std::vector<std::string>& set : sets)
            for (const std::string& word : line)
            {
                longer.push_back(set);
                for (std::string& keyword : SplitKeywords(word))
                    longer.back().push_back(std::move(keyword));
            }
        sets = std::move(longer);
    }
    return sets;
}

ShaderPass MakePass(const Section& all, const Section& own)
{
    ShaderPass pass{.name = own.name, .tags = own.tags, .state = own.state, .grabTexture = own.grabTexture};
    if (pass.grabTexture)
        return pass;
    pass.state.insert(all.state.begin(), all.state.end());
    std::vector<std::vector<std::string>> keywords = all.keywords;
    keywords.insert(keywords.end(), own.keywords.begin(), own.keywords.end());
    std::map<std::string, std::string> stages = own.stages;
    stages.insert(all.stages.begin(), all.stages.end());

    for (std::vector<std::string>& set : CombineKeywords(keywords))
    {
        std::string defines;
        for (const std::string& keyword : set)
            defines += "#define " + keyword + " 1\n";
        std::string code;
        for (const auto& [stage, text] : stages)
        {
            const std::string body = all.common + own.common + text;
            const char* version = body.find("std430") == body.npos ? "150" : "430"; // which has such buffers
            code += "#ifdef " + stage + "\n#version " + version + "\n" + defines + body + "#endif\n";
        }
        pass.variants.push_back({std::move(set), std::move(code)});
    }
    return pass;
}

/// A text as far as it is read.
struct Source
{
    ShaderDescription shader;
    Section all;
    std::deque<Section> passes;
    std::vector<Alternative> alternatives;
    Section* section = &all;
    std::string* code = &all.common; // where GLSL goes
};

/// Returns false when there is no such directive. Throws a std::logic_error when its words can't be understood.
bool ReadDirective(std::string directive, std::istringstream& words, Source& source)
{
    std::string word;
    if (directive == "shader")
        std::getline(words >> std::ws, source.shader.name);
    else if (directive == "fallback")
        std::getline(words >> std::ws, source.shader.fallback);
    else if (directive == "dependency")
    {
        auto& [role, name] = source.shader.dependencies.emplace_back();
        std::getline(words >> role >> std::ws, name);
    }
    else if (directive == "alternative")
    {
        Alternative& alternative = source.alternatives.emplace_back();
        words >> alternative.tag >> alternative.value;
        ReadState(words, alternative.state);
    }
    else if (directive == "property")
        source.shader.properties.push_back(ReadProperty(words));
    else if (directive == "pass")
    {
        source.section = &source.passes.emplace_back();
        source.code = &source.section->common;
        std::getline(words >> std::ws, source.section->name);
    }
    else if (directive == "grab")
        std::getline(words >> std::ws, source.passes.emplace_back().grabTexture.emplace());
    else if (directive == "tag")
    {
        words >> word;
        std::getline(words >> std::ws, source.section->tags[word]);
    }
    else if (directive == "state")
        ReadState(words, source.section->state);
    else if (directive == "keywords")
        for (source.section->keywords.emplace_back(); words >> word;)
            source.section->keywords.back().push_back(word);
    else if (directive == "vertex" || directive == "fragment" || directive == "geometry")
    {
        std::transform(directive.begin(), directive.end(), directive.begin(), ::toupper);
        source.code = &source.section->stages[directive];
    }
    else
        return false;
    return true;
}

bool TryReadDirective(const std::string& directive, std::istringstream& words, Source& source)
{
    try
    {
        return ReadDirective(directive, words, source);
    }
    catch (const std::logic_error&)
    {
        return false;
    }
}

SubShader MakeAlternative(const Source& source, const Alternative& alternative)
{
    SubShader made{source.all.tags};
    made.tags[alternative.tag] = alternative.value;
    Section all = source.all;
    all.common = "#define " + alternative.value + " 1\n" + all.common;
    for (Section pass : source.passes)
    {
        for (const auto& [name, value] : alternative.state)
            pass.state[name] = value;
        made.passes.push_back(MakePass(all, pass));
    }
    return made;
}
} // namespace

ShaderDescription ReadShaderSource(const std::string& text)
{
    Source source;
    ShaderDescription& shader = source.shader;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);)
    {
        std::istringstream words(line);
        std::string word, directive;
        words >> word >> directive;
        if (word != "#pragma")
            *source.code += line + "\n";
        else if (!TryReadDirective(directive, words, source))
            throw std::runtime_error("shader " + shader.name + ": what is \"" + line + "\"?");
    }
    shader.tags = source.all.tags;
    for (const Section& pass : source.passes)
        shader.passes.push_back(MakePass(source.all, pass));
    for (const Alternative& alternative : source.alternatives)
        shader.alternatives.push_back(MakeAlternative(source, alternative));
    return shader;
}

ShaderDescription ReadShaderFile(const std::filesystem::path& path)
{
    ShaderDescription shader = ReadShaderSource(ReadText(path));
    const auto translate = [](std::vector<ShaderPass>& passes)
    {
        for (ShaderPass& pass : passes)
            for (ShaderVariant& variant : pass.variants)
                variant.metalCode = TranslateToMetal(variant.code);
    };
    translate(shader.passes);
    for (SubShader& alternative : shader.alternatives)
        translate(alternative.passes);
    return shader;
}

} // namespace GameData
