/*
 * Turns error numbers and HTTP statuses into English texts. Errors follow each other without gaps,
 * so their texts are found by position, while statuses have gaps and are searched for in pairs.
 * Both functions return constant strings that live as long as the program, so nobody has to free
 * them.
 */
#include "Modules/WebRequest/WebError.h"

#include <iterator>

const char* GetWebErrorString(WebError error)
{
    // The first text belongs to kWebErrorUnknown, and each further one to the next number. A new
    // error therefore needs its text at the same place in the row.
    static constexpr const char* kTexts[] = {
        "Unknown Error",
        "Backend Initialization Error",
        "Unsupported Protocol",
        "Malformed URL",
        "Cannot resolve proxy",
        "Cannot resolve destination host",
        "Cannot connect to destination host",
        "Access denied",
        "Generic/unknown HTTP error",
        "Unable to write data",
        "Unable to read data",
        "Out of memory",
        "Request timeout",
        "Error during HTTP POST transmission",
        "Unable to complete SSL connection",
        "Request aborted",
        "Redirect limit exceeded",
        "Received no data in response",
        "Destination host does not support SSL",
        "Failed to transmit data",
        "Failed to receive data",
        "Destination host has an erroneous SSL certificate",
        "Unable to load SSL Cipher for verification",
        "SSL CA certificate error",
        "Unrecognized content-encoding",
        "Login failed",
        "SSL shutdown failed",
        "Redirect limit is invalid",
        "Encountered invalid redirect (missing Location header?)",
        "Cannot modify request at this time",
        "Header name contains invalid characters",
        "Header value contains invalid characters",
        "Cannot override system-specified headers",
        "Request already transmitted",
        "Invalid HTTP Method",
        "Not implemented",
        "No Internet Connection",
        "Data Processing Error, see Download Handler error",
        "Insecure connection not allowed",
    };
    // Fails to compile if the enum grows without a text, or the other way round. It compares only
    // the number, 39 at present, and can't tell if two texts have changed places. An error added
    // after kWebErrorInsecureConnection has to take over its role here.
    static_assert(std::size(kTexts) == kWebErrorInsecureConnection - kWebErrorUnknown + 1);
    // A number below kWebErrorUnknown wraps around to a huge index, one below it to 4294967295 for
    // example, so the single comparison refuses both ends. The caller gets null for these.
    const uint32_t index = error - kWebErrorUnknown;
    return index < std::size(kTexts) ? kTexts[index] : nullptr;
}

const char* GetHTTPStatusString(int64_t status)
{
    static constexpr struct
    {
        int status;
        const char* text;
    } kTexts[] = {
        {100, "Continue"},
        {101, "Switching Protocols"},
        {102, "Processing"},
        {200, "OK"},
        {201, "Created"},
        {202, "Accepted"},
        {203, "Non-Authoritative Information"},
        {204, "No Content"},
        {205, "Reset Content"},
        {206, "Partial Content"},
        {207, "Multi-Status"},
        {208, "Already Reported"},
        {226, "IM Used"},
        {300, "Multiple Choices"},
        {301, "Moved Permanently"},
        {302, "Found"},
        {303, "See Other"},
        {304, "Not Modified"},
        {305, "Use Proxy"},
        {307, "Temporary Redirect"},
        {308, "Permanent Redirect"},
        {400, "Bad Request"},
        {401, "Unauthorized"},
        {402, "Payment Required"},
        {403, "Forbidden"},
        {404, "Not Found"},
        {405, "Method Not Allowed"},
        {406, "Not Acceptable"},
        {407, "Proxy Authentication Required"},
        {408, "Request Timeout"},
        {409, "Conflict"},
        {410, "Gone"},
        {411, "Length Required"},
        {412, "Precondition Failed"},
        {413, "Payload Too Large"},
        {414, "URI Too Long"},
        {415, "Unsupported Media Type"},
        {416, "Range Not Satisfiable"},
        {417, "Expectation Failed"},
        {418, "I'm a teapot"},
        {421, "Misdirected Request"},
        {422, "Unprocessable Entity"},
        {423, "Locked"},
        {424, "Failed Dependency"},
        {426, "Upgrade Required"},
        {428, "Precondition Required"},
        {429, "Too Many Requests"},
        {431, "Request Header Fields Too Large"},
        {451, "Unavailable For Legal Reasons"},
        {500, "Internal Server Error"},
        {501, "Not Implemented"},
        {502, "Bad Gateway"},
        {503, "Service Unavailable"},
        {504, "Gateway Timeout"},
        {505, "HTTP Version Not Supported"},
        {506, "Variant Also Negotiates"},
        {507, "Insufficient Storage"},
        {508, "Loop Detected"},
        {510, "Not Extended"},
        {511, "Network Authentication Required"},
    };
    // The order of the pairs doesn't matter to this search. The comparison is made with 64 bits,
    // so that 4294967700, whose lower half is 404, isn't taken for "Not Found".
    for (const auto& known : kTexts)
        if (known.status == status)
            return known.text;
    // Unlike GetWebErrorString, this never gives null. A status of 0, or one that isn't listed,
    // such as 299, ends here.
    return "Unknown HTTP status";
}
