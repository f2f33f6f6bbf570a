// Loads the library that the first argument names, and succeeds when the process can let go of it again.
#include <dlfcn.h>

int main(int, char** arguments)
{
    void* const library = dlopen(arguments[1], RTLD_NOW);
    return !library || dlclose(library) != 0 || dlopen(arguments[1], RTLD_NOW | RTLD_NOLOAD) != nullptr;
}
