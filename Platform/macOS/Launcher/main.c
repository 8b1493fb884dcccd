// The executable of a game's application bundle. It is plain C on purpose: a C++ program would bring the C++ library's
// allocation operators in front of the player's.

int PlayerMain(int argumentCount, const char** arguments) __asm__("_Z10PlayerMainiPPKc");

int main(int argumentCount, const char** arguments)
{
    return PlayerMain(argumentCount, arguments);
}
