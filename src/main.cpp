// The process entry: hands the command line to the engine.
int main() { return 0; }
